import { dayOf } from "../../../core/money/days.ts";
import { isOperators } from "./titleSources.ts";

/** Payables and receivables are one record; what differs between them stands here. */
export type TitleKind = "pag" | "rec";

export const titleKinds = {
  pag: {
    permission: "financeiro.contas_pagar",
    name: "Conta a pagar",
    plural: "Contas a pagar",
    screen: "ContasPagar",
    lookup: "ContaPagarLookup",
    path: "/contas-pagar",
  },
  rec: {
    permission: "financeiro.contas_receber",
    name: "Conta a receber",
    plural: "Contas a receber",
    screen: "ContasReceber",
    lookup: "ContaReceberLookup",
    path: "/contas-receber",
  },
} as const;

export const isTitleKind = (kind: unknown): kind is TitleKind => kind === "pag" || kind === "rec";

interface Carrier {
  tipo?: string;
  situacao?: string;
  tipoPagamento?: string;
  origem?: string;
  pagamentos?: { situacao?: string; dataHora?: string; canceladoEm?: string }[];
}

/**
 * Whether the company holds the customer's cheque. Once one came back without funds, its payment is taken back, and he owes the money itself. A
 * bank needs a day for that: what is taken back on the day of its payment was only typed wrongly.
 */
const isHeldCheque = ({ tipoPagamento, pagamentos = [] }: Carrier): boolean =>
  tipoPagamento === "CHEQUE" &&
  !pagamentos.some(
    ({ situacao, dataHora, canceladoEm }) =>
      situacao === "CANCELADO" && dayOf(canceladoEm ?? "") > dayOf(dataHora ?? ""),
  );

/** A boleto can be made for every open receivable but cheques and what operators of cards and wallets owe. Plans charge the same ones. */
export const canCarryBoleto = (title: Carrier): boolean =>
  title.tipo !== "pag" && title.situacao === "PENDENTE" && !isOperators(title) && !isHeldCheque(title);
