import { isEan13 } from "../shared/barcodes";

/**
 * The filled page as it can be shown and printed: without scripts, and with each barcode drawn on its own. The shop's own
 * codes, such as "CAM01-3", are drawn in the kind of barcode that takes letters; what no scanner reads stands there as text.
 */
export async function drawLabels(html: string): Promise<string> {
  if (!html.trim()) return "";
  const { default: JsBarcode } = await import("jsbarcode");
  const page = new DOMParser().parseFromString(html, "text/html");
  for (const element of page.querySelectorAll("script, link, iframe, object, embed, base, meta[http-equiv]"))
    element.remove();
  for (const element of page.querySelectorAll("*")) {
    for (const { name, value } of [...element.attributes]) {
      if (/^on/i.test(name) || /^\s*javascript:/i.test(value)) element.removeAttribute(name);
    }
  }
  for (const place of page.querySelectorAll("svg.barcode")) {
    const code = (place.getAttribute("jsbarcode-value") ?? "").trim();
    if (!/^[\x21-\x7e]{1,20}$/.test(code)) {
      const text = page.createElement("div");
      text.className = "campo";
      text.style.cssText = "text-align:center;font-weight:700";
      text.textContent = code;
      place.replaceWith(text);
      continue;
    }
    // Drawn in this document, which can measure texts.
    const drawing = document.createElementNS("http://www.w3.org/2000/svg", "svg");
    JsBarcode(drawing, code, {
      format: isEan13(code) ? "EAN13" : "CODE128",
      textMargin: 0,
      fontOptions: "bold",
      margin: 0,
      height: 60,
    });
    const { width, height } = { width: drawing.getAttribute("width"), height: drawing.getAttribute("height") };
    drawing.setAttribute("viewBox", `0 0 ${Number.parseFloat(width ?? "0")} ${Number.parseFloat(height ?? "0")}`);
    drawing.removeAttribute("width");
    drawing.removeAttribute("height");
    drawing.setAttribute("class", "barcode");
    place.replaceWith(page.importNode(drawing, true));
  }
  return `<!DOCTYPE html>${page.documentElement.outerHTML}`;
}
