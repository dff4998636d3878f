/** The sales of past weeks, turn by turn, with closings in every state. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { compareCounted, countedKinds } from "../../../src/modules/cash/shared/counting.ts";
import { makeDice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { withLines } from "./shared/counted.ts";
import { closings } from "./shared/drawer.ts";
import { SALES_ACCOUNT } from "./shared/accounts.ts";
import { during } from "./shared/balances.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";
import { SHARED_DRAWER, totalsOf, turns } from "./shared/turns.ts";

/**
 * Builds past turns at the shared drawer out of sales movements that already exist. It groups
 * those movements by day, creates one turn for each past day that has sales, stamps the turn on
 * that day's movements, and derives a closing from what the turn then totals. Closings of older
 * days are accepted, with a shortage and the withdrawal to the safe posted as movements of their
 * own, while the newest day stays pending. At the end the pending closing gets a rejected twin
 * that takes over its number, and moves on to a new number itself.
 */
export const after = ["accounts", "config", "soldDocuments", "soldGlasses"];

/**
 * Leads from a kind of payment back to the field in which a count is typed, so that compared
 * results can be fed in again as a count.
 */
const fieldOf = new Map<string | undefined, string>(countedKinds.map(({ modalidade, field }) => [modalidade, field]));

const operators = ["Camila Rocha", "Diego Nunes"];

const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId} till`);
  const safe = context.records(CaixaSchema).first({ match: { nome: "Cofre" } });
  // Accepted closings move their cash to the safe, so without one nothing is made at all.
  if (!safe) return;
  const bank = context.records(CaixaSchema).first({ match: { tipo: "TIPO_CAIXA_BANCO" } });
  if (bank) {
    // The opening balance lies 400 days back, well before the 40 days at most that get turns.
    // Amounts of movements are in cents: 240_000_00 is 240,000.00.
    const start = new Date(Date.now() - 400 * 86_400_000).toISOString();
    postMovement(context, {
      account: bank.id,
      amount: 240_000_00,
      source: "ABERTURA",
      sourceId: bank.id!,
      key: bank.id!,
      createdAt: start,
      descricao: "Saldo inicial",
    });
  }
  const days = size === "full" ? 40 : 5;
  const dayBefore = (past: number) => dayOf(new Date(Date.now() - past * 86_400_000));
  const movements = context.records(MovimentoCaixaSchema);
  // The lower bound is midnight of the oldest day. There is no upper bound, so today's sales are
  // grouped too, but no turn is made for them.
  const taken = Map.groupBy(
    movements.list({
      match: { source: "PEDIDO", caixaNome: SALES_ACCOUNT },
      conditions: during(["GTE", new Date(`${dayBefore(days)}T00:00:00`)]),
    }),
    ({ createdAt }) => dayOf(createdAt!),
  );
  // Make turns only for days with sales.
  const worked = Array.from({ length: days }, (_, index) => days - index).filter((past) => taken.has(dayBefore(past)));
  // The days run from the oldest to yesterday: with 5 days the candidates are 5, 4, 3, 2, 1, so
  // the last one left is the newest. Without any sales this is undefined and the loop doesn't run.
  const newest = worked.at(-1);
  for (const past of worked) {
    const at = (hour: number, minute = 0) =>
      new Date(
        `${dayBefore(past)}T${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}:00`,
      ).toISOString();
    const operadorNome = dice.pick(operators);
    const turn = turns(context).create({ operadorNome, inicio: at(8), fim: at(19), comAbertura: true });
    const turnoId = turn.id!;
    // The lookup can't fail, since the days were filtered by this same map.
    for (const movement of taken.get(dayBefore(past))!) {
      const gaveta = movement.tipoPagamento === "DINHEIRO" ? SHARED_DRAWER : "";
      movements.update(movement.id!, { ...movement, turnoId, gaveta }, { version: false });
    }
    // Totalled after the loop, once the movements carry the turn's id.
    const found = totalsOf(context, turn);
    // Days 1, 5, 9 and so on come out 5.00 short, provided that more than 5.00 in cash was taken,
    // so the counted cash stays above zero.
    const isShort = past % 4 === 1 && (found.get("DINHEIRO") ?? 0) > 5_00;
    const cash = fromCents(found.get("DINHEIRO") ?? 0);
    // Comparing with an empty count yields what is expected of each kind. Used as the count
    // itself, it makes every kind agree, and only the cash is then replaced: 300.00 expected on a
    // short day become 295.00 counted.
    const whole = Object.fromEntries(
      compareCounted(found, {}).map(({ modalidade, apurado }) => [fieldOf.get(modalidade), apurado]),
    );
    const apuracoes = compareCounted(found, { ...whole, dinheiro: isShort ? cash - 5 : cash });
    const closing = closings(context).create(
      withLines(
        {
          numero: closings(context).nextNumber("numero"),
          situacao: past === newest ? "PENDENTE" : "ACEITO",
          operadorNome,
          turnoId,
          dataHoraInicial: at(8),
          dataHoraFinal: at(19),
          ...(past !== newest && { decididoPorNome: "Helena Martins", decididoEm: at(20) }),
        },
        apuracoes,
      ),
    );
    // Nobody has decided on the newest closing yet, so it gets neither a correction nor a
    // withdrawal.
    if (past === newest) continue;
    // Back to whole cents; rounding is needed because a product such as 19.99 * 100 falls just
    // below 1999.
    const counted = Math.round((isShort ? cash - 5 : cash) * 100);
    const text = `no fechamento de caixa nº ${closing.numero} (${operadorNome})`;
    if (isShort) {
      // The shortage is booked a minute before the withdrawal. With 300.00 expected, 5.00 and then
      // 295.00 leave the drawer, which ends at zero.
      postMovement(context, {
        amount: -5_00,
        source: "ACERTO",
        sourceId: closing.id!,
        key: `${closing.id}:DINHEIRO`,
        turnoId: "",
        gaveta: SHARED_DRAWER,
        createdAt: at(20),
        descricao: `Falta ${text}`,
      });
    }
    if (counted)
      transferMoney(context, {
        from: "",
        to: safe.id!,
        items: [{ amount: counted, tipoPagamento: "DINHEIRO" }],
        source: "FECHAMENTO",
        sourceId: closing.id!,
        turnoId: "",
        gaveta: SHARED_DRAWER,
        createdAt: at(20, 1),
        descricao: `Sangria ${text}`,
      });
    closings(context).update(closing.id!, {
      ...closing,
      caixaDestinoId: safe.id,
      caixaDestinoNome: safe.nome,
      sangria: fromCents(counted),
      faltaLancada: isShort ? 5 : 0,
    });
  }
  const rejected = {
    situacao: "REJEITADO",
    decididoPorNome: "Helena Martins",
    motivo: "Faltou contar os comprovantes de cartão",
    operadorNome: operators[0],
  };
  const [last] = closings(context).list({ match: { situacao: "PENDENTE" } });
  // The copy drops the id, so as not to share that of the closing it is taken from, but keeps its
  // number.
  if (last) {
    // A rejected closing, followed by a right one.
    const first = { ...last, ...rejected, id: undefined, numero: last.numero, decididoEm: last.dataHoraFinal };
    closings(context).create({ ...first, operadorNome: last.operadorNome });
    // Asked for once the rejected twin exists, so the pending closing follows it in the numbering.
    closings(context).update(last.id!, { ...last, numero: closings(context).nextNumber("numero") });
  }
};
export default sample;
