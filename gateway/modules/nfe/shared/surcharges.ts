/** What a sale's note charges on top of the sale itself: withheld ICMS, IPI and insurance. The customer owes it as well. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { cancelPayment, makeTitles, takeBackTitles, titlesOf } from "../../titles/shared/titles.ts";
import { orNoted } from "./notes.ts";
import { ordersOf } from "./orders.ts";

const EVENT = "COBRANCA";

/** By the sale, not by the note: a note that takes the place of a cancelled one charges nobody twice. Other notes of the sale charge nothing. */
function originOf(note: NfeJson): { origem: string; origemId: string } | undefined {
  const { tipo, finalidadeEmissao = "nor" } = note;
  const [origemId] = tipo === "nfe" && finalidadeEmissao === "nor" ? ordersOf(note) : [];
  return origemId ? { origem: "NFE", origemId } : undefined;
}

export function withSurcharges(context: Context, note: NfeJson): NfeJson {
  const { produtos = [], numero, pessoa, duplicatas = [] } = note;
  const origin = originOf(note);
  const valor = sum([note.valorIcmsSt, ...produtos.map(({ impostos }) => impostos?.icms?.stFcpValor), note.valorIpi, note.totalSeguro]);
  if (!origin || toCents(valor) <= 0) return note;
  const makeTitle = () => makeTitles(context, { tipo: "rec", ...origin }, [{
    key: "acrescimos", valor, vencimento: duplicatas[0]?.vencimento, descricao: `NF-e ${numero}: impostos e seguro somados à venda`, numDocumento: String(numero),
    pessoaId: pessoa?.id, pessoaNome: pessoa?.nome, pessoaCpfCnpj: pessoa?.cpfCnpj,
  }]);
  return orNoted(context, note, makeTitle, EVENT);
}

/** As with a cancelled sale, the customer gets back what he has paid. */
export function withoutSurcharges(context: Context, note: NfeJson): NfeJson {
  const origin = originOf(note);
  if (!origin) return note;
  const reason = `NF-e ${note.numero} cancelada`;
  const takeBack = () => {
    for (const { id = "", pagamentos = [] } of titlesOf(context, origin.origem, origin.origemId)) {
      for (const payment of pagamentos) cancelPayment(context, id, payment.id!, reason);
    }
    takeBackTitles(context, origin, reason);
  };
  return orNoted(context, note, takeBack, EVENT);
}
