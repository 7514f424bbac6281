// The icons of all pages, one for each meaning. The build draws each into the end of app.css, so
// any element shows one by `data-icon="meaning"`, with no script and no request.

import { html, type Markup } from './markup.js';

/** Each meaning with the name of its drawing in `lucide-static`. */
export const DRAWINGS = {
  // Pages, and the records on them
  overview: 'house',
  event: 'calendar-days',
  task: 'square-check-big',
  project: 'square-kanban',
  note: 'notebook-text',
  equipment: 'package',
  member: 'users',
  shopping: 'shopping-cart',
  expense: 'wallet',
  approval: 'stamp',
  form: 'clipboard-list',
  file: 'paperclip',
  decision: 'signpost',
  document: 'file-text',
  'document-control': 'folder-check',
  sheet: 'table-2',
  messenger: 'messages-square',
  workforce: 'bot',
  bridge: 'plug-zap',
  protected: 'lock',
  template: 'layout-template',
  library: 'library',
  report: 'chart-no-axes-column',

  // People and organizations
  assistant: 'audio-lines',
  account: 'circle-user-round',
  verified: 'user-round-check',
  invite: 'user-round-plus',
  organization: 'building-2',
  hierarchy: 'network',
  switch: 'arrow-left-right',
  join: 'log-in',
  leave: 'log-out',
  image: 'image',
  email: 'mail',
  chat: 'message-circle',

  // Actions
  add: 'plus',
  close: 'x',
  previous: 'chevron-left',
  next: 'chevron-right',
  expand: 'chevron-down',
  more: 'layout-grid',
  actions: 'ellipsis',
  tools: 'sliders-horizontal',
  hide: 'eye-off',
  sync: 'refresh-cw',
  search: 'search',
  edit: 'pencil',
  delete: 'trash-2',
  copy: 'copy',
  print: 'printer',
  upload: 'upload',
  download: 'download',
  external: 'arrow-up-right',
  send: 'send-horizontal',
  play: 'play',
  stop: 'circle-stop',
  call: 'phone',
  video: 'video',
  'video-off': 'video-off',
  keyboard: 'keyboard',
  microphone: 'mic',
  'microphone-off': 'mic-off',
  screen: 'monitor-up',
  'hang-up': 'phone-off',

  // States
  done: 'circle-check',
  'task-open': 'square',
  'task-started': 'square-dot',
  overdue: 'circle-alert',
  info: 'info',
  warning: 'triangle-alert',
  error: 'circle-alert',
  empty: 'inbox',

  // Kinds of forms
  adventure: 'compass',
  emergency: 'siren',
  consent: 'signature',
  youth: 'tree-pine',
  award: 'award',
} as const;

export type IconName = keyof typeof DRAWINGS;

/** An icon in the colour and size of the text around it. It is decoration: nothing reads it out. */
export const icon = (name: IconName): Markup =>
  html`<span class="icon" data-icon="${name}" aria-hidden="true"></span>`;
