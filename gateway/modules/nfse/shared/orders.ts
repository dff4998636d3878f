/** Keeps the states of notes of services in their sales. */
import type { NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import type { NfseJson as SaleNoteJson } from "#schema/pedido/dfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addCents, lineTotal, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { withLineKeys } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { sentNotesOn } from "../../../../src/modules/orders/shared/notes.ts";
import { ROUNDING, storeInOrders } from "../../nfe/shared/orders.ts";
import { ordersOf } from "../../nfe/shared/noteSales.ts";
import { orders } from "../../orders/shared/orders.ts";
import type { Context } from "../../../core/context.ts";
import { keepNote, labelOf, mayChange, noteEvent, notes } from "./notes.ts";

/** States in which the key stays in the sale; cancelled notes can be found by it. */
const withKey = new Set<string>(["AUTORIZADA", "CANCELADA", "SUBSTITUIDA"]);

/** Whether the note is a replacement that is not authorised yet. */
const isAside = ({ notaSubstituta, situacao }: NfseJson): boolean =>
  Boolean(notaSubstituta?.eSubstituidora) && !withKey.has((situacao ?? "").replace("SITUACAO_", ""));

/** States by urgency, of which the sale shows the first. */
const states = ["REJEITADA", "INCONSISTENTE", "DIGITADA", "PROCESSANDO", "AUTORIZADA", "CANCELADA", "SUBSTITUIDA"];
const rankOf = ({ situacao = "" }: SaleNoteJson) => states.indexOf(situacao);

/** Updates the sale's list of notes. The note replaces invalid ones, and the one that it was issued for. */
function notesWith(sale: PedidoJson, own: SaleNoteJson | undefined, { id, notaSubstituta }: NfseJson): SaleNoteJson[] {
  const { nfseAutoEmite: _, ...first } = sale.dfe?.nfse ?? {};
  const known = [...(first.id ? [first] : []), ...(sale.dfe?.outrasNfse ?? [])];
  const others = known.filter(
    (note) =>
      note.id !== id && note.id !== notaSubstituta?.nfseIdSubstituida && rankOf(note) <= states.indexOf("AUTORIZADA"),
  );
  const place = known.findIndex((note) => note.id === id);
  return others
    .toSpliced(place < 0 ? others.length : place, 0, ...(own ? [own] : []))
    .sort((a, b) => rankOf(a) - rankOf(b) || Number(a.numero) - Number(b.numero));
}

export const chargedFor = ({ valorUnitario, quantidade, descontoIncondicional }: ServicoItemJson): Cents =>
  lineTotal(valorUnitario, quantidade) - toCents(descontoIncondicional);

const chargedIn = ({ servicos = [] }: NfseJson, lineId = ""): Cents =>
  addCents(servicos.filter(({ vendaItemId }) => vendaItemId === lineId).map(chargedFor));

/** The most that notes may charge for a line of these sales, with what is added to the whole sale. */
function priceOfLine(sales: readonly PedidoJson[], lineId: string): Cents {
  const [order] = sales.filter(({ servicos = [], produtos = [] }) =>
    [...servicos, ...produtos].some(({ id }) => id === lineId),
  );
  const line = [...(order?.servicos ?? []), ...(order?.produtos ?? [])].find(({ id }) => id === lineId);
  if (!order || !line) return 0;
  const added = sum([line.acrescimoValor, order.valorFrete, order.acrescimoValor, order.contract?.proporcional]);
  const less = sum([line.descontoValor, line.descontoRateado]);
  return lineTotal(line.valorUnitario, line.quantidade) + toCents(added) - toCents(less);
}

/**
 * The sale's services that are in another note already, such as one created while this one was deleted. Of a work that is noted in parts, each note
 * has its own.
 */
export function notedElsewhere(context: Context, { id, servicos = [], notaSubstituta, ...note }: NfseJson): string[] {
  const sales = withLineKeys(ordersOf(note).flatMap((order) => orders(context).find(order) ?? []));
  const own = new Set(servicos.flatMap(({ vendaItemId }) => vendaItemId || []));
  const ids = ordersOf(note).flatMap((order) => sentNotesOn(orders(context).find(order) ?? {}));
  const others = [...new Set(ids.flatMap((sent) => (sent.kind === "nfse" ? sent.id : [])))]
    .filter((other) => other !== id && other !== notaSubstituta?.nfseIdSubstituida)
    .flatMap((other) => notes(context).find(other) ?? []);
  return others
    .filter((other) => !mayChange(other))
    .flatMap((other) => {
      const isTwice = (line = "") =>
        own.has(line) && chargedIn(other, line) + chargedIn({ servicos }, line) > priceOfLine(sales, line) + ROUNDING;
      const names = (other.servicos ?? []).flatMap(({ vendaItemId, servicoNome }) =>
        isTwice(vendaItemId) ? `"${servicoNome}"` : [],
      );
      const text = `${new Intl.ListFormat("pt-BR").format(names)} já ${names.length === 1 ? "está" : "estão"} na`;
      return names.length ? `${text} ${labelOf(other)}, da mesma venda. Tire desta nota, ou exclua-a.` : [];
    });
}

/**
 * Updates the note's state in its sales, or some of them, and what the customer owes for them; `isDeleted` removes it.
 * Answers the note, whose history tells what it changes.
 */
export function tellOrders(
  context: Context,
  note: NfseJson,
  { isDeleted = false, sales = ordersOf(note) } = {},
): NfseJson {
  if (isAside(note)) return note;
  const { id = "", numero = "", codigoVerificacao = "", urlPdf: urlDanfse = "" } = note;
  const situacao = (note.situacao ?? "").replace("SITUACAO_", "");
  const chave = withKey.has(situacao) ? note.chaveAcesso : "";
  const own = isDeleted ? undefined : { id, situacao, numero, chave, codigoVerificacao, urlDanfse };
  const debts = storeInOrders(
    context,
    note,
    sales,
    (sale) => {
      const [first = {}, ...outrasNfse] = notesWith(sale, own, note);
      const { nfseAutoEmite } = sale.dfe?.nfse ?? {};
      return {
        ...sale,
        nfseId: first.id ?? "",
        nfseNumero: first.numero ?? "",
        nfseChave: first.chave ?? "",
        nfseSituacao: first.situacao ?? "",
        nfseUrlDanfe: first.urlDanfse ?? "",
        dfe: { ...sale.dfe, nfse: { ...first, nfseAutoEmite }, outrasNfse },
      };
    },
    (sale) =>
      situacao === "AUTORIZADA" && !sentNotesOn(sale).some((known) => known.id === id && known.situacao === situacao)
        ? `NFS-e ${numero} autorizada`
        : undefined,
  );
  const event = () => noteEvent(context, "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO", "", debts);
  return debts ? keepNote(context, { ...note, eventos: [...(note.eventos ?? []), event()] }) : note;
}
