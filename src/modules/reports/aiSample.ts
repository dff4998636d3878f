/** Report data as an AI provider may see them: the same members, three entries of each list, and invented values. */

const INVENTED = ["Exemplo", "Amostra", "Modelo"];

function inventText(text: string, position: number): string {
  if (!text || /^(data:|https?:|\/)/.test(text)) return "";
  if (text.includes("@")) return "nome@exemplo.com.br";
  // Dates and enumerations say how to write them, and nothing of anybody.
  if (/^\d{4}-\d\d-\d\d/.test(text)) return "2026-01-15T10:00:00Z";
  if (/^[A-Z][A-Z\d]*(_[A-Z\d]+)+$/.test(text)) return text;
  if (/^[\d\s./()+-]+$/.test(text)) return text.replace(/\d/g, (_, index: number) => String((index + position) % 10));
  return `${INVENTED[position % 3]} ${position + 1}`;
}

export function inventData(value: unknown, position = 0): unknown {
  if (Array.isArray(value)) return value.slice(0, 3).map((entry, index) => inventData(entry, index));
  if (typeof value === "string") return inventText(value, position);
  if (typeof value === "number") return Number.isInteger(value) ? position + 1 : 100.5 * (position + 1);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, inventData(inner, position)]));
}
