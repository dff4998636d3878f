import { watchEffect } from "vue";
import { applyAccent } from "./accent";
import { applyBrandToDocument, removeBrandFromDocument } from "./document";
import { useWhiteLabel } from "./whiteLabel";

let started = false;

/** Keeps the document's icon, manifest and accent colour on the brand in force. */
export function shellPageSetup(_options: { block?: boolean } = {}): void {
  if (started) return;
  started = true;
  const { whiteLabel, faviconUrl } = useWhiteLabel();
  watchEffect(() => {
    const { systemName, primaryColor } = whiteLabel.value;
    applyAccent(primaryColor);
    // A brand without an icon must not show that of the company before.
    if (!faviconUrl.value) removeBrandFromDocument();
    if (systemName || faviconUrl.value) applyBrandToDocument({ systemName, faviconUrl: faviconUrl.value });
  });
}
