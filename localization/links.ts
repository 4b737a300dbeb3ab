/** Addresses in the texts, the same in every language. */

/** The project has no public site yet. Nobody can register this name, so no link can lead to a stranger. */
const site = 'https://corvella.example'

export const links = {
  issues: `${site}/issues`,
  usageStatistics: `${site}/usage-statistics`,
  claudeCodeGuide: `${site}/docs/claude-code`,
  /** Not in any text. No server has this name: the project has none for models yet. */
  translationModels: 'https://models.corvella.invalid',
  filterRules: 'https://adblockplus.org/filter-cheatsheet',
  userscripts: 'https://en.wikipedia.org/wiki/Userscript',
  metaApps: 'https://developers.facebook.com/apps/',
  googleProject: 'https://console.cloud.google.com/projectcreate',
  gmailApi: 'https://console.cloud.google.com/apis/library/gmail.googleapis.com',
  googleAuth: 'https://console.cloud.google.com/auth/overview',
  googleClients: 'https://console.cloud.google.com/auth/clients',
  googleConnections: 'https://myaccount.google.com/connections',
  ollama: 'https://ollama.com/download',
  ollamaModels: 'https://ollama.com/search',
  bitwardenKeys: 'https://vault.bitwarden.com/#/settings/security/security-keys',
}
