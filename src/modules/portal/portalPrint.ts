import { fromBase64 } from "@/core/format/files";

/** A temporary address for a PDF; revoked after half a minute, when the tab has loaded it. */
export function pdfAddressFromBase64(text: string): string {
  if (!text) throw new Error("A impressão voltou sem o arquivo.");
  const address = URL.createObjectURL(new Blob([fromBase64(text)], { type: "application/pdf" }));
  setTimeout(() => URL.revokeObjectURL(address), 30_000);
  return address;
}

export const openPortalPdf = (text: string): void => void window.open(pdfAddressFromBase64(text), "_blank");

/** The tab opens within the click, since browsers refuse it later. */
export async function printToNewTab(produce: () => Promise<string>): Promise<void> {
  const tab = window.open("", "_blank");
  try {
    const address = pdfAddressFromBase64(await produce());
    if (tab) tab.location.href = address;
    else window.open(address, "_blank");
  } catch (failure) {
    tab?.close();
    throw failure;
  }
}
