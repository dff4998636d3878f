/** The three status colours that most screens need. */
export const colorRed = "var(--app-color-danger, #DC2626)";
export const colorGreen = "var(--app-color-success, #059669)";
export const colorBlue = "var(--app-color-primary, #2563EB)";
