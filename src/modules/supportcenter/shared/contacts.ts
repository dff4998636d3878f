/** Contacts that customers pass on in a message, one a line. */
import { onlyNumber } from "@/core/format/text";

export interface SharedContact {
  name: string;
  phone: string;
  photo: string;
}

const START = "Contato: ";

function readPhotos(text: string): Record<string, string> {
  if (!text) return {};
  try {
    return (JSON.parse(text) as Record<string, string> | null) ?? {};
  } catch (error) {
    console.warn("[SupportCenter] Fotos dos contatos compartilhados inválidas:", error);
    return {};
  }
}

const isPhone = (text: string) => /^\+?[\d\s().-]+$/.test(text) && onlyNumber(text).length >= 8;

/** Nothing when any line is something else: then it is an ordinary text. */
export function parseSharedContacts(content: string, photosText = ""): SharedContact[] {
  const lines = content
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  // Trimming takes the blank of an empty name away.
  if (!lines.length || !lines.every((line) => `${line} `.startsWith(START))) return [];
  const photos = readPhotos(photosText);
  return lines.map((line) => {
    const text = line.slice(START.length).trim();
    const comma = text.lastIndexOf(", ");
    const phone = comma < 0 ? text : text.slice(comma + 2);
    if (!isPhone(phone)) return { name: text, phone: "", photo: "" };
    return { name: comma < 0 ? "" : text.slice(0, comma), phone, photo: photos[onlyNumber(phone)] ?? "" };
  });
}
