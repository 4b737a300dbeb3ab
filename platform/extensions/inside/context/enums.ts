/** An enumeration of the extension API: "no_restriction" stands under NO_RESTRICTION. */
const listOf = (values: string): Record<string, string> =>
  Object.fromEntries(
    values.split(' ').map(value => [value.replace(/-|(?<=[a-z])(?=[A-Z])/g, '_').toUpperCase(), value]),
  )

/** The enumerations and constants of each namespace that is ours. */
export const CONSTANTS: Record<string, object> = {
  tabs: { TAB_ID_NONE: -1, TAB_INDEX_NONE: -1, MAX_CAPTURE_VISIBLE_TAB_CALLS_PER_SECOND: 2 },
  windows: {
    WINDOW_ID_NONE: -1,
    WINDOW_ID_CURRENT: -2,
    WindowType: listOf('normal popup panel app devtools'),
    WindowState: listOf('normal minimized maximized fullscreen locked-fullscreen'),
    CreateType: listOf('normal popup panel'),
  },
  contextMenus: {
    ACTION_MENU_TOP_LEVEL_LIMIT: 6,
    ContextType: listOf(
      'all page frame selection link editable image video audio launcher browser_action page_action action',
    ),
    ItemType: listOf('normal checkbox radio separator'),
  },
  notifications: {
    TemplateType: listOf('basic image list progress'),
    PermissionLevel: listOf('granted denied'),
  },
  cookies: {
    SameSiteStatus: listOf('no_restriction lax strict unspecified'),
    OnChangedCause: listOf('evicted expired explicit expired_overwrite overwrite'),
  },
  webNavigation: {
    TransitionType: listOf(
      'link typed auto_bookmark auto_subframe manual_subframe generated start_page form_submit reload keyword keyword_generated',
    ),
  },
  offscreen: {
    Reason: listOf(
      'TESTING AUDIO_PLAYBACK IFRAME_SCRIPTING DOM_SCRAPING BLOBS DOM_PARSER USER_MEDIA DISPLAY_MEDIA WEB_RTC CLIPBOARD LOCAL_STORAGE WORKERS BATTERY_STATUS MATCH_MEDIA GEOLOCATION',
    ),
  },
  scripting: { ExecutionWorld: listOf('ISOLATED MAIN'), StyleOrigin: listOf('AUTHOR USER') },
  webRequest: {
    MAX_HANDLER_BEHAVIOR_CHANGED_CALLS_PER_10_MINUTES: 20,
    ResourceType: listOf(
      'main_frame sub_frame stylesheet script image font object xmlhttprequest ping csp_report media websocket other',
    ),
    OnBeforeRequestOptions: listOf('blocking requestBody extraHeaders'),
    OnBeforeSendHeadersOptions: listOf('requestHeaders blocking extraHeaders'),
    OnSendHeadersOptions: listOf('requestHeaders extraHeaders'),
    OnHeadersReceivedOptions: listOf('blocking responseHeaders extraHeaders'),
    OnAuthRequiredOptions: listOf('responseHeaders blocking asyncBlocking extraHeaders'),
    OnBeforeRedirectOptions: listOf('responseHeaders extraHeaders'),
    OnResponseStartedOptions: listOf('responseHeaders extraHeaders'),
    OnCompletedOptions: listOf('responseHeaders extraHeaders'),
    OnErrorOccurredOptions: listOf('extraHeaders'),
  },
}
