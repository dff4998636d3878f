/** What a sale's note charges on top of the sale itself: withheld ICMS, IPI and insurance. The customer owes it as well. */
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
/** Id of the instalment that the note adds. */
const BILLED = "acrescimos";

/** By the sale, not by the note: a note that takes the place of a cancelled one charges nobody twice. Other notes of the sale charge nothing. */
function originOf(note: NfeJson): { origem: "NFE"; origemId: string } | undefined {
  const { tipo, finalidadeEmissao = "nor" } = note;
  const [origemId] = tipo === "nfe" && finalidadeEmissao === "nor" ? ordersOf(note) : [];
  return origemId ? { origem: "NFE", origemId } : undefined;
}

const taxesOn = ({ impostos }: NfeProdutoJson): number =>
  sum([impostos?.icms?.stValor, impostos?.icms?.stFcpValor, impostos?.ipi?.valor]);

/** What the note of a sale has charged on top of each of its lines. Who returns the goods gets it back, but not the insurance. */
export function taxesByLine(context: Context, order: PedidoJson): Map<string, Cents> {
  const { nfeId } = order;
  const note = nfeId ? notes(context).find(nfeId) : undefined;
  const origin = note?.situacao === "AUTORIZADA" ? originOf(note) : undefined;
  const result = new Map<string, Cents>();
  if (!note || !origin) return result;
  const { produtos = [], totalSeguro } = note;
  const weights = [...produtos.map(taxesOn), Number(totalSeguro ?? 0)];
  // What he owes of it: somebody may have let him off.
  const owed = sum(titlesOf(context, origin.origem, origin.origemId).map(({ valor }) => valor));
  const shares = share(Math.min(toCents(owed), toCents(sum(weights))), weights);
  // Older notes don't name the lines: each item is the next one of its product, in all sales of the note.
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

/** The instalments as the note names them: with its own part, which falls due with the first one, they make up what the buyer owes. */
export function billedWithSurcharges(note: NfeJson): NfeDuplicataJson[] {
  const valor = surchargeOf(note);
  // A note that is sent again has it already.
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

/** As with a cancelled sale, the customer gets back what he has paid, unless `check` refuses that: then the note says why. */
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
