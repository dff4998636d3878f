import type { Plugin } from "vue";

/** Named status colours for cells and fields. A theme changes them through its variables. */
export const $style = {
  colorRed: "var(--app-color-danger, #DC2626)",
  colorGreen: "var(--app-color-success, #059669)",
  colorDarkGreen: "var(--app-color-success, #065F46)",
  colorForestGreen: "var(--app-color-success, #228B22)",
  colorBlack: "var(--app-color-text-dimmed, #6B7280)",
  colorBlue: "var(--app-color-primary, #2563EB)",
  styleDesabilitado: { color: "var(--app-color-text-dimmed, #6B7280)" },
  colorDarkBlue: "var(--app-color-primary, #00008B)",
  colorYellow: "var(--app-color-warning, #FCD34D)",
  colorOrange: "var(--app-color-warning, #F59E0B)",
  colorOrangeRed: "var(--app-color-danger, #FF4500)",
  colorDarkOrange: "var(--app-color-warning, #FF8C00)",
  colorYellow900: "var(--app-color-warning-text, #78350F)",
} as const;

/** Gives every template the colours as `$style`. */
export const statusColors: Plugin = {
  install(app) {
    app.config.globalProperties.$style = $style;
  },
};

declare module "vue" {
  interface ComponentCustomProperties {
    $style: typeof $style;
  }
}
