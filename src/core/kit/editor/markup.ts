const ELEMENTS = new Set("p div span br strong b em i u s strike del h1 h2 h3 ul ol li blockquote hr a".split(" "));
const ATTRIBUTES = new Set(["href", "target", "rel"]);

/** False for HTML of which the visual editor would lose something: tables, pictures, styles, comments. */
export function fitsEditor(html: string): boolean {
  if (!html.includes("<")) return true;
  if (/<!--|<!doctype|<head|<style/i.test(html)) return false;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  return [...body.querySelectorAll("*")].every(
    ({ localName, attributes }) => ELEMENTS.has(localName) && [...attributes].every(({ name }) => ATTRIBUTES.has(name)),
  );
}
