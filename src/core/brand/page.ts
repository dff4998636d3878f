import { effectScope, watchEffect } from "vue";
import { applyAccent } from "./accent";
import { applyBrandToDocument, removeBrandFromDocument } from "./document";
import { useWhiteLabel } from "./whiteLabel";

let started = false;

/** Keeps the document's icon, manifest and accent colour on the brand in force. */
export function shellPageSetup(_options: { block?: boolean } = {}): void {
  if (started) return;
  started = true;
  // For the life of the page: the layout that asks for it goes when its user signs out, and the next one may be of another company.
  effectScope(true).run(() => {
    const { whiteLabel, faviconUrl } = useWhiteLabel();
    watchEffect(() => {
      const { systemName, primaryColor } = whiteLabel.value;
      applyAccent(primaryColor);
      // A brand without an icon must not show that of the company before.
      if (!faviconUrl.value) removeBrandFromDocument();
      if (systemName || faviconUrl.value) applyBrandToDocument({ systemName, faviconUrl: faviconUrl.value });
    });
  });
}
