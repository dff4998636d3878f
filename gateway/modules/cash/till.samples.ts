/** The takings of past weeks, turn by turn, with closings in every state. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { compareCounted } from "../../../src/modules/cash/shared/counting.ts";
import { newId } from "../../core/records.ts";
import { makeDice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { closings, withLines } from "./closings.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";
import { SALES } from "./shared/standardChart.ts";
import { totalsOf, turns } from "./shared/turns.ts";

export const after = ["accounts", "config"];

const operators = ["Camila Rocha", "Diego Nunes"];

const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId} till`);
  const income = context.records(PlanoContaSchema).first({ match: { nome: SALES } });
  const safe = context.records(CaixaSchema).first({ match: { nome: "Cofre" } });
  if (!safe) return;
  const bank = context.records(CaixaSchema).first({ match: { tipo: "TIPO_CAIXA_BANCO" } });
  if (bank) {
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
  const isSunday = (past: number) => new Date(`${dayBefore(past)}T12:00:00`).getDay() === 0;
  // On a Monday the last turn was Saturday's.
  const newest = isSunday(1) ? 2 : 1;
  for (let past = days; past > 0; past--) {
    const at = (hour: number, minute = 0) =>
      new Date(
        `${dayBefore(past)}T${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}:00`,
      ).toISOString();
    if (isSunday(past)) continue;
    const operadorNome = dice.pick(operators);
    const turn = turns(context).create({ operadorNome, inicio: at(8), fim: at(18), comAbertura: true });
    const turnoId = turn.id!;
    const posting = { sourceId: turnoId, turnoId, planoContaId: income?.id, planoContaNome: income?.nome };
    for (const [hour, tipoPagamento, least, most] of [
      [10, "DINHEIRO", 150, 420],
      [12, "PIX", 200, 700],
      [15, "CARTAO DEBITO", 150, 500],
      [17, "DINHEIRO", 80, 250],
    ] as const) {
      const amount = dice.between(least, most) * 100 + dice.pick([0, 50, 90]);
      postMovement(context, {
        ...posting,
        amount,
        tipoPagamento,
        source: "MANUAL",
        key: newId(),
        createdAt: at(hour, dice.between(0, 59)),
        descricao: "Vendas do balcão",
      });
    }
    const found = totalsOf(context, turn);
    const isShort = past % 4 === 1;
    const [cash = 0, pix = 0, debit = 0] = ["DINHEIRO", "PIX", "CARTAO DEBITO"].map((type) =>
      fromCents(found.get(type) ?? 0),
    );
    const apuracoes = compareCounted(found, { dinheiro: isShort ? cash - 5 : cash, pix, cartaoDebito: debit });
    const closing = closings(context).create(
      withLines(
        {
          numero: closings(context).nextNumber("numero"),
          situacao: past === newest ? "PENDENTE" : "ACEITO",
          operadorNome,
          turnoId,
          dataHoraInicial: at(8),
          dataHoraFinal: at(18),
          ...(past > newest && { decididoPorNome: "Helena Martins", decididoEm: at(19) }),
        },
        apuracoes,
      ),
    );
    if (past === newest) continue;
    const counted = Math.round((isShort ? cash - 5 : cash) * 100);
    const text = `no fechamento de caixa nº ${closing.numero} (${operadorNome})`;
    if (isShort) {
      postMovement(context, {
        amount: -5_00,
        source: "ACERTO",
        sourceId: closing.id!,
        key: `${closing.id}:DINHEIRO`,
        turnoId: "",
        createdAt: at(19),
        descricao: `Falta ${text}`,
      });
    }
    transferMoney(context, {
      from: "",
      to: safe.id!,
      items: [{ amount: counted, tipoPagamento: "DINHEIRO" }],
      source: "FECHAMENTO",
      sourceId: closing.id!,
      turnoId: "",
      createdAt: at(19, 1),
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
  if (last) {
    // It was counted wrong at first, and again a little later.
    const first = { ...last, ...rejected, id: undefined, numero: last.numero, decididoEm: last.dataHoraFinal };
    closings(context).create({ ...first, operadorNome: last.operadorNome });
    closings(context).update(last.id!, { ...last, numero: closings(context).nextNumber("numero") });
  }
};
export default sample;
