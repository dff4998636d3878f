import { settings } from "@/core/settings";

const MANUAL = "/manual-usuario";

/** Address of the documentation site, which holds the manual and the model files of imports. */
export const documentationSite = (): string =>
  settings.documentationUrl.replace(/\/+$/, "").replace(new RegExp(`${MANUAL}$`), "");

/** A page of the user manual ("financeiro/centro-custo"); empty where the installation has no documentation site. */
export const manualPage = (doc?: string): string =>
  settings.documentationUrl && doc ? `${documentationSite()}${MANUAL}/${doc}` : "";
