/** What can be typed before an item: "3*" three of it, "18,90$" at this price, "50=" for this money. */
const PRICE = "$";
const TOTAL = "=";

type TypedEntry = { quantidade: number } | { valorUnitario: number } | { total: number };

/** The number and what it stands for; nothing while the text is (part of) a name. */
export function readTypedEntry(text: string, mayPrice: boolean): TypedEntry | undefined {
  const typed = text.trim();
  const suffix = typed.at(-1);
  const number = typed.slice(0, -1).replaceAll(",", ".");
  // "1.000*" could be one or a thousand.
  if (/\.\d{3}$/.test(typed.slice(0, -1)) || !/^\d+(\.\d+)?$|^\.\d+$/.test(number) || Number(number) <= 0)
    return undefined;
  if (suffix === "*") return { quantidade: Number(number) };
  if (suffix === PRICE && mayPrice) return { valorUnitario: Number(number) };
  return suffix === TOTAL ? { total: Number(number) } : undefined;
}

/** What the help says of it, as far as it holds for the document. */
export const atalhosDigitacao = ({ quantidade = true, preco = true, mesa = false }): string =>
  [
    quantidade && "3* três unidades",
    preco && `18,90${PRICE} preço unitário`,
    quantidade && `50${TOTAL} valor total`,
    mesa && "12+ mesa ou cartão 12",
  ]
    .filter(Boolean)
    .join(" · ");
