import { fromInternal, fromWindow, type Json } from './define.ts'

export interface SettingChange {
  key: string
  /** Absent when the setting was removed. */
  value?: Json
}

export const settingsMessages = {
  settingChanged: fromWindow<SettingChange, void>(),
  getSettingsData: fromInternal(),
  setSetting: fromInternal<SettingChange, void>(),
}

export interface SettingsNotices {
  settingChanged: SettingChange
  'settings-not-saved': undefined
}
