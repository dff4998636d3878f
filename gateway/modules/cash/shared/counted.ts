/** The counted money of a turn, compared with the books as they are now. */
import type {
  ApuracaoJson,
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import { compareCounted, countedKinds } from "../../../../src/modules/cash/shared/counting.ts";
import type { Context } from "../../../core/context.ts";
import { closings } from "./drawer.ts";
import { totalsOf, turns } from "./turns.ts";

/** The closing with its lines and their totals. */
export const withLines = (closing: FechamentoCaixaJson, apuracoes: ApuracaoJson[]): FechamentoCaixaJson => ({
  ...closing,
  apuracoes,
  apurado: sum(apuracoes.map(({ apurado }) => apurado)),
  informado: sum(apuracoes.map(({ informado }) => informado)),
  diferenca: sum(apuracoes.map(({ diferenca }) => diferenca)),
});

/** The closing that counted a turn, unless it was rejected. */
export function closingOf(context: Context, turnoId: string): FechamentoCaixaJson | undefined {
  const counted = turns(context).first({ conditions: [{ fieldName: "inclui", value: turnoId }] })?.id ?? turnoId;
  return closings(context).first({ match: { turnoId: counted, situacao: ["PENDENTE", "ACEITO"] } });
}

/** Updates the expected amounts of a pending closing, after a payment type was changed in its turn. */
export function recount(context: Context, turnoId: string): void {
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  if (closing?.situacao !== "PENDENTE") return;
  const counted: FechamentoCaixaRapidoRequestJson = {};
  for (const { field, modalidade } of countedKinds)
    counted[field] = closing.apuracoes?.find((entry) => entry.modalidade === modalidade)?.informado;
  closings(context).update(
    closing.id!,
    withLines(closing, compareCounted(totalsOf(context, turns(context).get(closing.turnoId!)), counted)),
  );
}

/** The turn whose pending closing lacks at least this cash, which therefore never came in; else empty. */
export function missedBy(context: Context, { turnoId = "", tipoPagamento, valor }: MovimentoCaixaJson): string {
  if (!turnoId || tipoPagamento !== "DINHEIRO" || toCents(valor) <= 0) return "";
  const closing = closingOf(context, turnoId);
  const cash = closing?.apuracoes?.find(({ modalidade }) => modalidade === "DINHEIRO");
  return closing?.situacao === "PENDENTE" && -toCents(cash?.diferenca) >= toCents(valor) ? turnoId : "";
}
