/** The counted money of a turn, compared with the books as they are now. */
import type {
  ApuracaoJson,
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { compareCounted, countedKinds, line } from "../../../../src/modules/cash/shared/counting.ts";
import type { Context } from "../../../core/context.ts";
import { during } from "./balances.ts";
import { carry, closings, lastCount, looseCash, SOME_DRAWER } from "./drawer.ts";
import { openDifference, sumsOf } from "./fit.ts";
import { foreignCash, receivedByOthers, withdrawalsOf } from "./meanwhile.ts";
import { staysOutside } from "./movements.ts";
import { isOwed, withoutOffice } from "./office.ts";
import { slipsOf } from "./slips.ts";
import { cashIn, drawerOf, SHARED_DRAWER, turnIds, turns } from "./turns.ts";

/** The closing with its lines and their totals. */
export const withLines = (closing: FechamentoCaixaJson, apuracoes: ApuracaoJson[]): FechamentoCaixaJson => ({
  ...closing,
  apuracoes,
  apurado: sum(apuracoes.map(({ apurado }) => apurado)),
  informado: sum(apuracoes.map(({ informado }) => informado)),
  diferenca: sum(apuracoes.map(({ diferenca }) => diferenca)),
});

/** The closing that counted a turn, unless it was rejected: then that of the turn which is counted with it. */
export function closingOf(context: Context, turnoId: string): FechamentoCaixaJson | undefined {
  const counting = (id: string) =>
    closings(context).first({ match: { turnoId: id, situacao: ["PENDENTE", "ACEITO"] } });
  const own = counting(turnoId);
  if (own) return own;
  const again = turns(context).first({ conditions: [{ fieldName: "inclui", value: turnoId }] });
  return again && counting(again.id!);
}

/** Payments whose drawer nobody knows, and which this count may lack: those that come nearest to what is missing, and are no more. */
function paidFromHere(candidates: readonly MovimentoCaixaJson[], missing: Cents): readonly MovimentoCaixaJson[] {
  const sums = sumsOf(candidates);
  return sums.get(Math.min(...[...sums.keys()].filter((sum) => sum >= -missing)))!;
}

const payments = ["PEDIDO", "TITULO", "DEVOLUCAO", "MANUAL", "EXTRATO", "TRANSFERENCIA", "SANGRIA"];

/** Payments that a count has found to be made from its drawer may be from any again. */
function forgetPaid(context: Context, { saidasDeOutros = [] }: FechamentoCaixaJson): void {
  const movements = context.records(MovimentoCaixaSchema);
  for (const { movimentoCaixaId = "" } of saidasDeOutros.filter(({ achada }) => achada)) {
    const paid = movements.get(movimentoCaixaId);
    // What was taken back since has come back to where it had been found.
    if (!paid.reversedById) movements.update(movimentoCaixaId, { ...paid, gaveta: SOME_DRAWER, turnoId: "" });
  }
}

/** Whatever a rejected count had decided is open again for the next one. */
export function forgetCount(context: Context, closing: FechamentoCaixaJson): void {
  forgetPaid(context, closing);
  const turn = turns(context).get(closing.turnoId!);
  carry(
    context,
    toCents(turn.faltouNaAbertura) - toCents(closing.faltouNaAbertura),
    { gaveta: drawerOf(turn), turnoId: turn.id! },
    { gaveta: "", turnoId: "" },
    { sourceId: turn.id!, descricao: "Dinheiro que a abertura não tinha encontrado: será contado de novo" },
  );
}

/**
 * Lets the count decide what the books can't know: whether cash that an opening had not found was there after all, and what
 * others have paid from this drawer. It decides anew each time.
 */
function learnFromCount(context: Context, closing: FechamentoCaixaJson, counted: Cents): FechamentoCaixaJson {
  const turn = turns(context).get(closing.turnoId!);
  const [gaveta, turnoId] = [drawerOf(turn), turn.id!];
  const movements = context.records(MovimentoCaixaSchema);
  forgetPaid(context, closing);
  const lacked = toCents(turn.faltouNaAbertura);
  const before = lacked - toCents(closing.faltouNaAbertura);
  const surplus = counted - cashIn(context, turn) + before;
  const found = lacked && Math.max(0, Math.min(surplus, lacked, before + looseCash(context)));
  carry(
    context,
    found - before,
    { gaveta: "", turnoId: "" },
    { gaveta, turnoId },
    { sourceId: turnoId, descricao: "Dinheiro que a abertura não tinha encontrado" },
  );

  const since = lastCount(context, gaveta, { before: closing.dataHoraFinal })?.dataHoraFinal ?? turn.inicio!;
  const period = during(["GT", since], ["LTE", closing.dataHoraFinal!]);
  const isPaid = ({ valor, reversedById }: MovimentoCaixaJson) => toCents(valor) < 0 && !reversedById;
  const unclear = movements.list({
    match: { gaveta: SOME_DRAWER },
    conditions: period,
    orderBy: [{ fieldName: "code" }],
  });
  const fromHere = surplus < 0 ? paidFromHere(unclear.filter(isPaid), -surplus) : [];
  for (const movement of fromHere) movements.update(movement.id!, { ...movement, gaveta, turnoId });
  const byOthers =
    gaveta === SHARED_DRAWER
      ? []
      : movements
          .list({ match: { gaveta, source: payments }, conditions: period, orderBy: [{ fieldName: "code" }] })
          .filter((movement) => isPaid(movement) && movement.userId !== gaveta);
  return {
    ...closing,
    faltouNaAbertura: fromCents(lacked - found),
    sangrias: withdrawalsOf(context, turnIds(turn)),
    entradasDeOutros: receivedByOthers(context, turnIds(turn), closing.operadorId),
    estrangeiro: foreignCash(context, turn, closing.dataHoraFinal!),
    saidasDeOutros: [...new Map([...fromHere, ...byOthers].map((movement) => [movement.id, movement])).values()].map(
      ({ id, userName, valor, descricao }) => ({
        movimentoCaixaId: id,
        userName,
        valor: -Number(valor),
        descricao,
        achada: fromHere.some((movement) => movement.id === id),
      }),
    ),
  };
}

/** The lines of a count without what the office has entered and the count lacks, as far as no other money was counted in its place. */
function ownLines(lines: ApuracaoJson[], ofOffice: ReadonlyMap<string, Cents>): ApuracaoJson[] {
  const found = openDifference({ apuracoes: lines });
  const own = withoutOffice(found, ofOffice, -addCents(found.values()));
  return lines.flatMap((one) => {
    const { modalidade = "", informado } = one;
    if (own.get(modalidade) === found.get(modalidade)) return one;
    const counted = toCents(informado);
    const expected = counted - own.get(modalidade)!;
    return expected || counted ? line(modalidade, expected, counted) : [];
  });
}

function countedLines(
  context: Context,
  { turnoId = "", operadorId }: FechamentoCaixaJson,
  counted: FechamentoCaixaRapidoRequestJson,
) {
  const { totals, ofOffice, ...told } = slipsOf(context, turns(context).get(turnoId), counted, operadorId);
  return { told, lines: ownLines(compareCounted(totals, counted), ofOffice) };
}

/**
 * Cash that came into the drawer from outside for a payment that had gone elsewhere, such as a Pix to a colleague's own account: the count lacks
 * just that payment.
 */
function broughtFor(
  context: Context,
  { turnoId = "" }: FechamentoCaixaJson,
  lines: ApuracaoJson[],
): MovimentoCaixaJson | undefined {
  const valor = lines.flatMap(({ modalidade = "", diferenca }) =>
    modalidade !== "DINHEIRO" && !isOwed(modalidade) && toCents(diferenca) < 0 ? -Number(diferenca) : [],
  );
  const inCash = lines.find(({ modalidade }) => modalidade === "DINHEIRO");
  if (!valor.length || toCents(inCash?.diferenca) > 0) return undefined;
  const match = { turnoId: turnIds(turns(context).get(turnoId)), source: "SUPRIMENTO", valor };
  return (
    context
      .records(MovimentoCaixaSchema)
      .list({ match })
      // If somebody has said what it was, it is money of its own.
      .find((one) => !one.planoContaId && staysOutside(context, one))
  );
}

/** As `broughtFor`, of a closing that was counted. */
export const broughtInstead = (context: Context, closing: FechamentoCaixaJson): MovimentoCaixaJson | undefined =>
  broughtFor(context, closing, countedLines(context, closing, countedOf(closing)).lines);

/** Compares what was counted, at first or until now, with the books as they are. */
export function compare(
  context: Context,
  closing: FechamentoCaixaJson,
  counted = countedOf(closing),
): FechamentoCaixaJson {
  const learned = learnFromCount(context, closing, toCents(counted.dinheiro));
  const { told, lines } = countedLines(context, closing, counted);
  const brought = toCents(broughtFor(context, closing, lines)?.valor);
  const asPaid = (one: ApuracaoJson) =>
    one.modalidade === "DINHEIRO" ? line("DINHEIRO", toCents(one.apurado) - brought, toCents(one.informado)) : one;
  return withLines({ ...learned, ...told }, brought ? lines.map(asPaid) : lines);
}

export function countedOf({ apuracoes }: FechamentoCaixaJson): FechamentoCaixaRapidoRequestJson {
  const counted: FechamentoCaixaRapidoRequestJson = {};
  for (const { field, modalidade } of countedKinds)
    counted[field] = apuracoes?.find((entry) => entry.modalidade === modalidade)?.informado;
  return counted;
}

/** Compares a pending closing anew, after its turn has changed. */
export function recount(context: Context, turnoId: string): void {
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  if (closing?.situacao === "PENDENTE") closings(context).update(closing.id!, compare(context, closing));
}
