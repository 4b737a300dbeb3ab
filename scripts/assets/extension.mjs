/** The icon that a new extension starts with: a piece of a puzzle. */
export const drawExtensionIcon =
  () => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 128 128" width="128" height="128">
  <linearGradient id="sea" x1="0" y1="0" x2="1" y2="1">
    <stop offset="0" stop-color="#00b8cc" />
    <stop offset="1" stop-color="#2a4fb8" />
  </linearGradient>
  <mask id="piece">
    <rect x="24" y="42" width="60" height="60" rx="8" fill="#fff" />
    <circle cx="54" cy="38" r="15" fill="#fff" />
    <circle cx="90" cy="72" r="15" fill="#fff" />
    <circle cx="28" cy="72" r="13" fill="#000" />
  </mask>
  <rect width="128" height="128" rx="28" fill="url(#sea)" />
  <rect width="128" height="128" fill="#fff" mask="url(#piece)" />
</svg>`
