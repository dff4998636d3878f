/** Short icon names that screens use, as classes of the icon font. */
const names: Record<string, string> = {
  add: "ri-add-line",
  plus: "ri-add-line",
  edit: "ri-pencil-line",
  trash: "ri-delete-bin-line",
  delete: "ri-delete-bin-line",
  remove: "ri-delete-bin-line",
  save: "ri-save-line",
  revert: "ri-arrow-go-back-line",
  undo: "ri-arrow-go-back-line",
  back: "ri-arrow-left-line",
  close: "ri-close-line",
  clear: "ri-close-line",
  check: "ri-check-line",
  print: "ri-printer-line",
  find: "ri-search-line",
  refresh: "ri-refresh-line",
  sync: "ri-refresh-line",
  download: "ri-download-2-line",
  upload: "ri-upload-2-line",
  copy: "ri-file-copy-line",
  email: "ri-mail-line",
  overflow: "ri-more-2-fill",
  more: "ri-more-2-fill",
  preferences: "ri-settings-3-line",
  event: "ri-calendar-line",
  info: "ri-information-line",
  help: "ri-question-line",
  warning: "ri-alert-line",
  chevronleft: "ri-arrow-left-s-line",
  chevronright: "ri-arrow-right-s-line",
  chevrondown: "ri-arrow-down-s-line",
  "file-alt": "ri-file-text-line",
  "list-check": "ri-list-check-2",
  "money-bill-trend-up": "ri-line-chart-line",
  "scale-balanced": "ri-scales-3-line",
  "wand-magic-sparkles": "ri-magic-line",
};

/** The classes that draw an icon: its own font classes as they are, a short name through the table. */
export function iconClass(icon: string): string {
  if (/\s|^(ri|icon|fa)-/.test(icon)) return icon;
  return names[icon] ?? `ri-${icon}-line`;
}
