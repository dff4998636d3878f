/** Codes of fiscal notes: how records write them, what the official layout says, and what people read. */

/** Up to so many notes are sent as single files, each with its printed page; more as one ZIP of XMLs. */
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

/** Own material that somebody has worked into the goods of the same note: it does not come back besides them. */
export const USED_MATERIAL = "Material já usado";
/** What somebody charges for work on own goods that come back as what they were, such as painted ones. */
export const ONLY_WORK = "Serviço em produto próprio";
/** Work on the company's own material. */
export const isWork = ({ cfop = "" }: { cfop?: string }): boolean => /^[1-7]12[45]$/.test(cfop);
/** Own material that is sent to somebody who works on it. */
export const isSentToWork = (cfop = ""): boolean => /^[56]9(01|24)$/.test(cfop);
export const isWorkedIn = ({ cfop = "" }: { cfop?: string }): boolean => /^[1-7]9(02|25)$/.test(cfop);

const SUPPLIER_CREDIT = "Nota de crédito";
/** A supplier's own note for goods that the company has sent back. */
export const SUPPLIER_ENTRY = "Retorno ao fornecedor";
/** What suppliers send beside their deliveries, by its purpose. */
const papers: Record<string, string | undefined> = {
  com: "Complemento de valor",
  aju: "Nota de ajuste",
  deb: "Nota de débito",
  cred: SUPPLIER_CREDIT,
};

/** A supplier's note that brings no goods says itself what it is. Nothing for all others. */
export const paperNature = (note: { finalidadeEmissao?: string; tipoOperacao?: string }): string =>
  note.tipoOperacao === "e" ? SUPPLIER_ENTRY : (papers[note.finalidadeEmissao ?? ""] ?? "");

/** Whether such a note lowers what the company owes the supplier. */
export const lowersDebt = (natureza = ""): boolean => natureza === SUPPLIER_CREDIT || natureza === SUPPLIER_ENTRY;

/** What becomes of such a note, in words. */
export function paperText(natureza: string): string {
  if (natureza === SUPPLIER_ENTRY)
    return `${natureza}: o que a empresa ainda não tinha devolvido sai do estoque, e o valor é abatido do que se deve pela nota que ela cita.`;
  if (lowersDebt(natureza))
    return `${natureza}: não traz mercadoria. O valor é abatido do que se deve pela nota que ela cita.`;
  return `${natureza}: não traz mercadoria, nem muda custos e preços. As parcelas vão para as contas a pagar.`;
}

const isPaper = (natureza: string) => natureza === SUPPLIER_ENTRY || Object.values(papers).includes(natureza);

/** Operations whose goods don't enter stock; the item needs no product then. */
const withoutStock: [name: string, pattern: RegExp][] = [
  ["Uso e consumo", /uso e consumo/i],
  ["Ativo imobilizado", /ativo imobilizado/i],
  ["Despesa", /despesa/i],
  [USED_MATERIAL, /^material já usado$/i],
  [ONLY_WORK, /^serviço em produto próprio$/i],
  [SALE_RETURN, /^devolução de venda$/i],
];
export const motivoSemEstoque = (natureza = ""): string =>
  isPaper(natureza) ? natureza : (withoutStock.find(([, pattern]) => pattern.test(natureza))?.[0] ?? "");

/** Services that stand in a note of goods. */
const SERVICE = /^[1-7]933$/;
export const isService = ({ cfop = "" }: { cfop?: string }): boolean => SERVICE.test(cfop);

/** Whether the goods are lent on consignment. */
export const isLent = ({ cfop = "" }: { cfop?: string }): boolean => /^[1-7]917$/.test(cfop);

/** Whether the goods moved before their bill, on consignment: the bill moves none. */
export const wasConsigned = ({ cfop = "" }: { cfop?: string }): boolean => /^[1-7]11[1-4]$/.test(cfop);

/** Whether the goods leave after their bill, with a note of their own: the bill moves none. */
export const isBilledAhead = ({ cfop = "" }: { cfop?: string }): boolean => /^[1-7]922$/.test(cfop);

/**
 * Goods for which there are two notes, and that the other one moves: those billed ahead leave later, those on consignment have left before, and those
 * that somebody else delivers for the seller stand in the seller's note. Sold goods come back from consignment on paper only. Services are no goods.
 */
const chargedApart: [name: string, cfop: RegExp][] = [
  ["Entrega futura", /^[1-7]922$/],
  ["Consignação já recebida", /^[1-7]11[1-4]$/],
  ["Entrega por conta de quem vendeu", /^[1-7](923|666)$/],
  ["Devolução simbólica", /^[1-7]919$/],
  ["Serviço", SERVICE],
];
/** What others have sent here for repair is not the company's, and not for sale: neither its arrival nor its way back is a matter of stock. */
const OTHERS = /^([123]915|[567]916)$/;
/** Whether an own note moves no stock for an item. */
export const isChargedApart = ({ cfop = "" }: { cfop?: string }): boolean =>
  OTHERS.test(cfop) || chargedApart.some(([, pattern]) => pattern.test(cfop));

/** Given, not sold: what the note says of their worth counts in the average cost, but is no price to go by. */
export const isGift = ({ cfop = "" }: { cfop?: string }): boolean => /^[1-7]91[01]$/.test(cfop);
/** Neither sold nor lent: a gift, or what is sent in place of goods that were faulty or had expired. */
export const isGiven = (item: { cfop?: string }): boolean => isGift(item) || /^[1-7]949$/.test(item.cfop ?? "");
/**
 * Goods that nobody has sold to the company: given or lent to it, replaced under guarantee, sent for repair or for work on them, and its own ones
 * that come back. Their note says nothing of what they cost and for how much they are sold.
 */
export const isUnsold = ({ cfop = "" }: { cfop?: string }): boolean =>
  /^[1-7]9(0[1-9]|1[0-689]|2[0145]|49)$/.test(cfop);

/** Goods that go from one branch of the company to another, or back. */
export const isTransfer = ({ cfop = "" }: { cfop?: string }): boolean =>
  /^[1-7](15[1-6]|20[89]|40[89]|55[27]|65[89])$/.test(cfop);

/** Whether nobody is charged for an item: it was given or lent, comes from another branch of the same company, or is on consignment. */
export const isUncharged = (item: { cfop?: string }): boolean => isUnsold(item) || isTransfer(item) || isLent(item);

/** Whether the note asks for no money. What is on consignment is billed once it is sold. */
export const isOnlyLent = ({ produtos = [] }: { produtos?: readonly { cfop?: string }[] }): boolean =>
  produtos.length > 0 && produtos.every(isUncharged);

/** Whether goods that were lent, or sent for work on them, go back where they belong: no sale or purchase is undone. */
export const isOnlySentBack = ({ produtos = [] }: { produtos?: readonly { cfop?: string }[] }): boolean =>
  produtos.length > 0 && produtos.every(({ cfop = "" }) => /^[1-7]9(0[369]|1[36])$/.test(cfop));

/** Why the goods of an item don't enter stock. */
export const itemSemEstoque = (item: { cfop?: string; naturezaOperacao?: string }, natureza = ""): string =>
  motivoSemEstoque(item.naturezaOperacao || natureza) ||
  (/^[1-7]915$/.test(item.cfop ?? "") && "Para conserto, de terceiro") ||
  (chargedApart.find(([, pattern]) => pattern.test(item.cfop ?? ""))?.[0] ?? "");

/** Whether the note brings nothing but goods that another one bills. */
export const isBilledBefore = ({ produtos = [] }: { produtos?: readonly { cfop?: string }[] }): boolean =>
  produtos.length > 0 && produtos.every(({ cfop = "" }) => /^[1-7](11[67]|923)$/.test(cfop));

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
