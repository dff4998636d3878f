/** Closings: what was counted at the end of a turn, until a manager accepts or rejects it. */
import {
  FechamentoCaixaSchema,
  type ApuracaoJson,
  type FechamentoCaixaJson,
  type FechamentoCaixaRapidoRequestJson,
  type TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { compareCounted, countedKinds, typeOfModality } from "../../../src/modules/cash/shared/counting.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId, type Records } from "../../core/records.ts";
import { accountOf, SALES_ACCOUNT } from "./shared/accounts.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";
import { TILL_SURPLUS } from "./shared/standardChart.ts";
import { cashIn, currentTurn, leftTurns, resumeTurn, totalsOf, turns } from "./shared/turns.ts";
import { accountCalled, placesOf, usualPlaces } from "./shared/usualPlaces.ts";

export const closings = (context: Context): Records<typeof FechamentoCaixaSchema> =>
  context.records(FechamentoCaixaSchema);

/** The closing with its lines, and what these add up to. */
export const withLines = (closing: FechamentoCaixaJson, apuracoes: ApuracaoJson[]): FechamentoCaixaJson => ({
  ...closing,
  apuracoes,
  apurado: sum(apuracoes.map(({ apurado }) => apurado)),
  informado: sum(apuracoes.map(({ informado }) => informado)),
  diferenca: sum(apuracoes.map(({ diferenca }) => diferenca)),
});

/** What somebody left in his drawer is counted by whoever may accept closings. */
function leftTurn(context: Context, id: string): TurnoCaixaJson {
  context.demand("financeiro.fechamento_caixa.aceita");
  const turn = leftTurns(context).find((one) => one.id === id);
  if (!turn) throw invalid("Este caixa já foi fechado, ou quem o abriu pode fechá-lo.", "turnoId");
  return turn;
}

/** Ends the caller's turn with what he has counted, or that of somebody who has left. */
export function closeTurn(
  context: Context,
  { turnoId, ...counted }: FechamentoCaixaRapidoRequestJson,
  obs = "",
): FechamentoCaixaJson {
  return context.transaction(() => {
    const turn = turnoId ? leftTurn(context, turnoId) : currentTurn(context);
    if (!turn) throw invalid("Não há caixa aberto para fechar. Abra o caixa primeiro.");
    const now = new Date().toISOString();
    turns(context).update(turn.id!, { ...turn, aberto: false, fim: now });
    const { user } = context.caller;
    const closing: FechamentoCaixaJson = {
      numero: closings(context).nextNumber("numero"),
      situacao: "PENDENTE",
      dataHoraInicial: turn.inicio,
      dataHoraFinal: now,
      operadorId: turnoId ? turn.operadorId : user?.id,
      operadorNome: (turnoId ? turn.operadorNome : user?.name) ?? "Sistema",
      ...(turnoId && { contadoPorNome: user?.name }),
      turnoId: turn.id,
      obs: obs.trim(),
    };
    return closings(context).create(withLines(closing, compareCounted(totalsOf(context, turn), counted)));
  });
}

export const waitingClosings = (context: Context): FechamentoCaixaJson[] =>
  closings(context).list({ match: { situacao: "PENDENTE" }, orderBy: [{ fieldName: "numero", direction: "DESC" }] });

/** Cash that waits for the acceptance of a closing, without what serves as change again. */
export const cashWaiting = (context: Context, { turnoId = "", trocoMantido }: FechamentoCaixaJson): Cents => {
  const turn = turns(context).find(turnoId);
  return turn ? cashIn(context, turn) - toCents(trocoMantido) : 0;
};

/** The closing in which a turn was counted, if it has not been rejected. */
export function closingOf(context: Context, turnoId: string): FechamentoCaixaJson | undefined {
  const counted = turns(context).first({ conditions: [{ fieldName: "inclui", value: turnoId }] })?.id ?? turnoId;
  return closings(context).first({ match: { turnoId: counted, situacao: ["PENDENTE", "ACEITO"] } });
}

/** Money changed its kind within a turn that is counted already: the closing that waits expects what is right now. */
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

/** Only a closing that waits can be decided, so two managers who accept at once withdraw the money once. */
export function pendingClosing(context: Context, id: string): FechamentoCaixaJson {
  const closing = closings(context).get(id);
  if (closing.situacao === "PENDENTE") return closing;
  const done = closing.situacao === "ACEITO" ? "aceito" : "rejeitado";
  throw invalid(`O fechamento nº ${closing.numero} já foi ${done} por ${closing.decididoPorNome}.`);
}

const decided = (context: Context, situacao: "ACEITO" | "REJEITADO"): FechamentoCaixaJson => ({
  situacao,
  decididoPorNome: context.caller.user?.name ?? "Sistema",
  decididoEm: new Date().toISOString(),
});

export interface Acceptance {
  /** Account that receives the counted cash; missing: it stays in the till. */
  destination?: string;
  postShortage?: boolean;
}

/** What it books belongs to the closing and counts in no turn: the next one would miss the money. */
export function acceptClosing(
  context: Context,
  id: string,
  { destination, postShortage }: Acceptance,
): FechamentoCaixaJson {
  return context.transaction(() => {
    const closing = pendingClosing(context, id);
    const { numero, operadorNome, apuracoes = [], diferenca } = closing;
    const isShort = toCents(diferenca) < 0 && Boolean(postShortage);
    const counted = toCents(apuracoes.find(({ modalidade }) => modalidade === "DINHEIRO")?.informado);
    const cash = counted - toCents(closing.trocoMantido);
    const isWithdrawn = destination !== undefined && cash > 0;
    for (const { modalidade, diferenca: difference } of apuracoes) {
      const amount = toCents(difference);
      // Cash beyond the expected can only leave the till after it has entered the books.
      if (!amount || !(isShort || (isWithdrawn && modalidade === "DINHEIRO" && amount > 0))) continue;
      postMovement(context, {
        amount,
        source: "ACERTO",
        sourceId: id,
        key: `${id}:${modalidade}`,
        turnoId: "",
        tipoPagamento: typeOfModality(modalidade),
        ...(amount > 0 && placesOf(accountCalled(context, TILL_SURPLUS), usualPlaces(context, true))),
        descricao: `${amount < 0 ? "Falta" : "Sobra"} no fechamento de caixa nº ${numero} (${operadorNome})`,
      });
    }
    const target = isWithdrawn ? accountOf(context, destination) : undefined;
    if (target) {
      if (!destination || target.nome === SALES_ACCOUNT)
        throw invalid("Escolha a conta que recebe o dinheiro do caixa.", "caixaDestinoId");
      transferMoney(context, {
        from: "",
        to: target.id!,
        items: [{ tipoPagamento: "DINHEIRO", amount: cash }],
        source: "FECHAMENTO",
        sourceId: id,
        turnoId: "",
        descricao: `Sangria do fechamento de caixa nº ${numero} (${operadorNome})`,
      });
    }
    return closings(context).update(id, {
      ...closing,
      ...decided(context, "ACEITO"),
      ...(target && { caixaDestinoId: target.id, caixaDestinoNome: target.nome, sangria: fromCents(cash) }),
      ...(isShort && { faltaLancada: fromCents(-toCents(diferenca)) }),
    });
  });
}

export function rejectClosing(context: Context, id: string, reason: string): FechamentoCaixaJson {
  const motivo = reason.trim();
  if (!motivo) throw invalid("Informe o motivo da rejeição.", "motivo");
  return context.transaction(() => {
    const closing = pendingClosing(context, id);
    // The next turn holds it as its change already: counted together, the two would expect it twice.
    const kept = toCents(closing.trocoMantido);
    const posting = {
      source: "ABERTURA" as const,
      sourceId: id,
      tipoPagamento: "DINHEIRO",
      descricao: `Troco que o fechamento nº ${closing.numero} deixou no caixa`,
    };
    if (kept) {
      postMovement(context, { ...posting, key: newId(), amount: -kept, turnoId: closing.turnoId });
      postMovement(context, { ...posting, key: newId(), amount: kept, turnoId: "" });
    }
    resumeTurn(context, closing.turnoId!);
    return closings(context).update(id, { ...closing, ...decided(context, "REJEITADO"), motivo });
  });
}
