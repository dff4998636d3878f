/** Codes of fiscal notes: how records write them, what the official layout says, and what people read. */

/** So many notes travel one by one, each with its printed page; more of them go as one ZIP of XMLs. */
export const NOTES_APART = 10;

/** Who pays the freight. */
export const modFreteOpcoes = [
  { value: "sem", text: "SEM FRETE", code: "9" },
  { value: "emi", text: "EMISSOR", code: "0" },
  { value: "des", text: "DESTINATÁRIO", code: "1" },
  { value: "ter", text: "TERCEIROS", code: "2" },
];

export const purposes = [
  { value: "nor", text: "Normal", code: "1" },
  { value: "com", text: "Complementar", code: "2" },
  { value: "aju", text: "Ajuste", code: "3" },
  { value: "dev", text: "Devolução", code: "4" },
  { value: "cred", text: "Nota de crédito", code: "5" },
  { value: "deb", text: "Nota de débito", code: "6" },
];

export const debitKinds = [
  { value: "01", text: "Transferência de créditos para cooperativas" },
  { value: "02", text: "Anulação de crédito por saídas imunes ou isentas" },
  { value: "03", text: "Débitos de notas não processadas na apuração" },
  { value: "04", text: "Multa e juros" },
  { value: "05", text: "Transferência de crédito de sucessão" },
  { value: "06", text: "Pagamento antecipado" },
  { value: "07", text: "Perda em estoque" },
];

export const creditKinds = [
  { value: "01", text: "Multa e juros" },
  { value: "02", text: "Apropriação de crédito presumido de IBS sobre o saldo devedor na ZFM" },
  { value: "03", text: "Retorno por recusa na entrega ou destinatário não localizado" },
  { value: "04", text: "Redução de valores" },
  { value: "05", text: "Transferência de crédito na sucessão" },
];

/** A customer's own note for goods that he gives back: stock and money follow the return of the sale, and the note is its paper. */
export const SALE_RETURN = "Devolução de venda";

/** Operations whose goods don't enter stock; the item needs no product then. */
const withoutStock: [name: string, pattern: RegExp][] = [
  ["Uso e consumo", /uso e consumo/i],
  ["Ativo imobilizado", /ativo imobilizado/i],
  ["Despesa", /despesa/i],
  [SALE_RETURN, /^devolução de venda$/i],
];
export const motivoSemEstoque = (natureza = ""): string =>
  withoutStock.find(([, pattern]) => pattern.test(natureza))?.[0] ?? "";

export const isStockLoss = (note: { finalidadeEmissao?: string; tipoNotaDebito?: string }): boolean =>
  note.finalidadeEmissao === "deb" && note.tipoNotaDebito === "07";

export const emissionForms: Record<string, string> = {
  "1": "Normal",
  "6": "Contingência SVC",
  "9": "Contingência off-line",
};

/** "1" contributes to ICMS, "2" is exempt from registration, "9" does not contribute. */
export function taxpayerKind({
  contribuinte,
  isentoIe,
  ie = "",
}: {
  contribuinte?: string;
  isentoIe?: boolean;
  ie?: string;
}): string {
  if (contribuinte) return contribuinte;
  if (isentoIe || /^isent[oa]$/i.test(ie.trim())) return "2";
  return ie.trim() ? "1" : "9";
}

/** Code of the events that tell what people should know of the stock of a note, such as goods that were there before it. */
export const STOCK_EVENT = "ESTOQUE";
