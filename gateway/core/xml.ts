/**
 * XML of official documents. It is written in canonical form (no blanks between elements, sorted attributes), so that the
 * text itself can be signed. External entities are not read.
 */
import { XMLParser, XMLValidator } from "fast-xml-parser";
import { invalid } from "./errors.ts";

/**
 * XML as an object with its elements in order. "@name" is an attribute, "#" the text beside attributes; undefined and ""
 * leave an element out.
 */
export type Xml = string | number | undefined | Xml[] | XmlObject;
export interface XmlObject {
  [name: string]: Xml;
}

const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", "\r": "&#xD;" };
export const escapeText = (text: string) => text.replace(/[&<>\r]/g, (sign) => escapes[sign]);
export const escapeValue = (text: string) =>
  text.replace(/[&<"]/g, (sign) => (sign === '"' ? "&quot;" : escapes[sign]));

export function writeXml(name: string, value: Xml): string {
  if (value === undefined || value === "") return "";
  if (Array.isArray(value)) return value.map((item) => writeXml(name, item)).join("");
  if (typeof value !== "object") return `<${name}>${escapeText(String(value))}</${name}>`;
  const members = Object.entries(value);
  const attributes = members.filter(([key, item]) => key.startsWith("@") && item !== undefined);
  const inside = members.map(([key, item]) =>
    key === "#" ? escapeText(String(item ?? "")) : key.startsWith("@") ? "" : writeXml(key, item),
  );
  const content = inside.join("");
  if (!content && !attributes.length) return "";
  return `<${name}${attributes.map(([key, item]) => ` ${key.slice(1)}="${escapeValue(String(item))}"`).join("")}>${content}</${name}>`;
}

/** A time in the format of official documents, in the company's time zone. */
export function localTime(moment: string | Date): string {
  const date = new Date(moment);
  const offset = -date.getTimezoneOffset();
  const two = (value: number) => String(Math.floor(Math.abs(value))).padStart(2, "0");
  const local = new Date(+date + offset * 60_000).toISOString().slice(0, 19);
  return `${local}${offset < 0 ? "-" : "+"}${two(offset / 60)}:${two(offset % 60)}`;
}

/** Parsed XML: texts, objects, and lists where an element is repeated. */
export type XmlRead = string | XmlRead[] | { [name: string]: XmlRead | undefined } | undefined;

export const MAX_XML = 5 * 1024 * 1024;

const parser = new XMLParser({
  // Keep values as texts, or codes such as "0100" would lose their zeros.
  parseTagValue: false,
  parseAttributeValue: false,
  ignoreAttributes: false,
  attributeNamePrefix: "@",
  textNodeName: "#",
  removeNSPrefix: true,
  ignoreDeclaration: true,
  ignorePiTags: true,
});

/** Parses XML; refuses files that are too long, broken, or define entities of their own. */
export function readXml(text: string): XmlRead {
  if (text.length > MAX_XML) throw invalid("O arquivo XML passa do limite de 5 MB.");
  if (/<!(DOCTYPE|ENTITY)/i.test(text)) throw invalid("O arquivo XML traz definições próprias, que não são aceitas.");
  const clean = text.replace(/^\uFEFF/, "").trim();
  if (!clean || XMLValidator.validate(clean) !== true) throw invalid("O arquivo não é um XML válido.");
  try {
    return parser.parse(clean) as XmlRead;
  } catch (error) {
    throw invalid(
      /nested/i.test((error as Error).message)
        ? "O arquivo XML tem elementos demais uns dentro dos outros."
        : "O arquivo XML não pode ser lido.",
    );
  }
}

/** The element at a path such as "NFe.infNFe.emit"; of several, the first. */
export function at(node: XmlRead, path: string): XmlRead {
  return path.split(".").reduce<XmlRead>((place, name) => {
    const one = Array.isArray(place) ? place[0] : place;
    return typeof one === "object" && !Array.isArray(one) ? one[name] : undefined;
  }, node);
}

export function textAt(node: XmlRead, path: string): string {
  const found = at(node, path);
  const one = Array.isArray(found) ? found[0] : found;
  if (typeof one === "string") return one;
  const inside = typeof one === "object" && !Array.isArray(one) ? one["#"] : undefined;
  return typeof inside === "string" ? inside : "";
}

export const numberAt = (node: XmlRead, path: string): number => Number(textAt(node, path)) || 0;

/** All elements at a path, also where there is one or none. */
export const allAt = (node: XmlRead, path: string): XmlRead[] => {
  const found = at(node, path);
  return found === undefined || found === "" ? [] : Array.isArray(found) ? found : [found];
};
