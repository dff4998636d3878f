/** What a sale's note charges on top of the sale itself: withheld ICMS, IPI and insurance. The customer owes it as well. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { makeTitles, takeBackTitles } from "../../titles/shared/titles.ts";
import { noteEvent } from "./notes.ts";
import { ordersOf } from "./orders.ts";

const SOURCE = "NFE";

/** By the sale, not by the note: a note that takes the place of a cancelled one charges nobody twice. */
const originOf = (note: NfeJson) => ({ origem: SOURCE, origemId: ordersOf(note)[0] ?? "" });

/** Refusals stand in the note's history: what the authority has decided stays. */
function noted(context: Context, note: NfeJson, step: () => void): NfeJson {
  try {
    context.transaction(step);
    return note;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, "COBRANCA", error.message)] };
  }
}

export function withSurcharges(context: Context, note: NfeJson): NfeJson {
  const { tipo, finalidadeEmissao = "nor", produtos = [], numero, pessoa, duplicatas = [] } = note;
  const origin = originOf(note);
  if (tipo !== "nfe" || finalidadeEmissao !== "nor" || !origin.origemId) return note;
  const valor = sum([note.valorIcmsSt, ...produtos.map(({ impostos }) => impostos?.icms?.stFcpValor), note.valorIpi, note.totalSeguro]);
  if (toCents(valor) <= 0) return note;
  return noted(context, note, () => {
    makeTitles(context, { tipo: "rec", ...origin }, [{
      key: "acrescimos", valor, vencimento: duplicatas[0]?.vencimento, descricao: `NF-e ${numero}: impostos e seguro somados à venda`, numDocumento: String(numero),
      pessoaId: pessoa?.id, pessoaNome: pessoa?.nome, pessoaCpfCnpj: pessoa?.cpfCnpj,
    }]);
  });
}

export function withoutSurcharges(context: Context, note: NfeJson): NfeJson {
  const origin = originOf(note);
  return origin.origemId ? noted(context, note, () => takeBackTitles(context, origin, `NF-e ${note.numero} cancelada`)) : note;
}
