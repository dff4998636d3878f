/** Saves a PDF that came in base64. */
export function savePdf(base64 = "", name = ""): void {
  // atob gives one character for each byte, so each character code is the byte itself.
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  const address = URL.createObjectURL(new Blob([bytes], { type: "application/pdf" }));
  const link = Object.assign(document.createElement("a"), { href: address, download: name || "documento.pdf" });
  document.body.append(link);
  link.click();
  link.remove();
  // Released late, because the browser may still be reading the address after the click.
  setTimeout(() => URL.revokeObjectURL(address), 30_000);
}
