/** A Pix code within a text, read field by field: two digits for what it is, two for its length, and the value. */
export interface PixPayment {
  /** The code to copy. */
  code: string;
  /** "12.50"; empty where the payer chooses. */
  amount: string;
}

const BEGIN = "000201";
const AMOUNT = "54";
const CHECKSUM = "63";

export function parsePix(text: string): PixPayment | undefined {
  const start = text.indexOf(BEGIN);
  if (start < 0) return undefined;
  let amount = "";
  for (let at = start; ;) {
    const [, field, length] = /^(\d\d)(\d\d)/.exec(text.slice(at, at + 4)) ?? [];
    if (!field) return undefined;
    const end = at + 4 + Number(length);
    if (end > text.length) return undefined;
    if (field === AMOUNT) amount = text.slice(at + 4, end);
    if (field === CHECKSUM) return { code: text.slice(start, end), amount };
    at = end;
  }
}

/** "Pix de R$ 12,50" */
export const pixText = ({ amount }: PixPayment): string => (amount ? `Pix de R$ ${amount.replace(".", ",")}` : "Pix");
