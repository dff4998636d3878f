import { withoutCode, withoutTags } from "../../../core/format/markup.ts";

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'", nbsp: " " };

const linesOf = (html: string): string =>
  withoutCode(html)
    .replace(/\s+/g, " ")
    .replace(/<br\b[^<>]*>\s*/gi, "\n")
    .replace(/<li\b[^<>]*>/gi, "• ")
    .replace(/<\/(p|div|h[1-6]|ul|ol|table|blockquote)>/gi, "\n\n")
    .replace(/<\/(li|tr)>/gi, "\n");

/** What an HTML text says, with its paragraphs and line breaks. The result is text: it is never put back into a page as markup. */
export const plainTextOf = (html: string): string =>
  withoutTags(linesOf(html))
    .replace(/&(#x?[\da-f]+|\w+);/gi, (entity, name: string) => {
      if (!name.startsWith("#")) return entities[name.toLowerCase()] ?? entity;
      const code = name[1].toLowerCase() === "x" ? Number.parseInt(name.slice(2), 16) : Number(name.slice(1));
      return code <= 0x10ffff ? String.fromCodePoint(code) : "";
    })
    .split("\n")
    .map((line) => line.trim())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
