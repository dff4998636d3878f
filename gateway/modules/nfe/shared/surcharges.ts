/** Charges the customer for amounts that a sale's note adds to the sale: withheld ICMS, IPI and insurance. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeDuplicataJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { lineNamed } from "../../../../src/modules/orders/shared/lineKeys.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { cancelPayment, makeTitles, takeBackTitles, titlesOf } from "../../titles/shared/titles.ts";
import { notes, orNoted } from "./notes.ts";
import { ordersOf } from "./orders.ts";

const EVENT = "COBRANCA";
/** Id of the instalment for these amounts. */
const BILLED = "acrescimos";

/**
 * Origin of the title. It names the sale and not the note, so that a note that replaces a cancelled one charges nothing twice. Other notes charge
 * nothing.
 */
function originOf(note: NfeJson): { origem: "NFE"; origemId: string } | undefined {
  const { tipo, finalidadeEmissao = "nor" } = note;
  const [origemId] = tipo === "nfe" && finalidadeEmissao === "nor" ? ordersOf(note) : [];
  return origemId ? { origem: "NFE", origemId } : undefined;
}

const taxesOn = ({ impostos }: NfeProdutoJson): number =>
  sum([impostos?.icms?.stValor, impostos?.icms?.stFcpValor, impostos?.ipi?.valor]);

/** Taxes that the sale's note added to each line, and which are refunded with a return. Insurance is not. */
export function taxesByLine(context: Context, order: PedidoJson): Map<string, Cents> {
  const { nfeId } = order;
  const note = nfeId ? notes(context).find(nfeId) : undefined;
  const origin = note?.situacao === "AUTORIZADA" ? originOf(note) : undefined;
  const result = new Map<string, Cents>();
  if (!note || !origin) return result;
  const { produtos = [], totalSeguro } = note;
  const weights = [...produtos.map(taxesOn), Number(totalSeguro ?? 0)];
  // What the customer still owes of it, since a part may have been waived.
  const owed = sum(titlesOf(context, origin.origem, origin.origemId).map(({ valor }) => valor));
  const shares = share(Math.min(toCents(owed), toCents(sum(weights))), weights);
  // Older notes have no link to the lines: match items by product, in order.
  const lines = ordersOf(note).flatMap((id) => orders(context).find(id)?.produtos ?? []);
  produtos.forEach((item, index) => {
    const isSame = (line: PedidoProdutoJson) =>
      line.produtoId === item.produtoId && (line.variationProductId ?? "") === (item.variationProductId ?? "");
    const place = item.vendaItemId ? -1 : lines.findIndex(isSame);
    const id = lineNamed(order, item.vendaItemId) || (place < 0 ? "" : lines.splice(place, 1)[0].id!);
    result.set(id, (result.get(id) ?? 0) + shares[index]);
  });
  return result;
}

const surchargeOf = ({ produtos = [], totalSeguro }: NfeJson): number => sum([...produtos.map(taxesOn), totalSeguro]);

/** The instalments in the note, including the added amounts, which are due with the first one. */
export function billedWithSurcharges(note: NfeJson): NfeDuplicataJson[] {
  const valor = surchargeOf(note);
  // Remove the added instalment first, in case the note is sent again.
  const [first, ...others] = (note.duplicatas ?? []).filter(({ id }) => id !== BILLED);
  if (!first || !originOf(note) || toCents(valor) <= 0) return first ? [first, ...others] : [];
  return [first, { id: BILLED, vencimento: first.vencimento, valor }, ...others].map((row, index) => ({
    ...row,
    numero: String(index + 1),
  }));
}

export function withSurcharges(context: Context, note: NfeJson): NfeJson {
  const { numero, pessoa, duplicatas = [] } = note;
  const origin = originOf(note);
  const valor = surchargeOf(note);
  if (!origin || toCents(valor) <= 0) return note;
  const makeTitle = () =>
    makeTitles(context, { tipo: "rec", ...origin }, [
      {
        key: BILLED,
        valor,
        vencimento: duplicatas[0]?.vencimento,
        descricao: `NF-e ${numero}: impostos e seguro somados à venda`,
        numDocumento: String(numero),
        pessoaId: pessoa?.id,
        pessoaNome: pessoa?.nome,
        pessoaCpfCnpj: pessoa?.cpfCnpj,
      },
    ]);
  return orNoted(context, note, makeTitle, EVENT);
}

/** Refunds the added amounts when the note is cancelled, unless `check` refuses; then the note gets a remark. */
export function withoutSurcharges(context: Context, note: NfeJson, check: () => void): NfeJson {
  const origin = originOf(note);
  if (!origin) return note;
  const reason = `NF-e ${note.numero} cancelada`;
  const takeBack = () => {
    check();
    for (const { id = "", pagamentos = [] } of titlesOf(context, origin.origem, origin.origemId)) {
      for (const payment of pagamentos) cancelPayment(context, id, payment.id!, reason);
    }
    takeBackTitles(context, origin, reason);
  };
  return orNoted(context, note, takeBack, EVENT, "Os impostos somados à venda não foram devolvidos: ");
}
