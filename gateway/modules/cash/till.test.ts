/*
 * Drives the till through the gateway's routes in one test company and checks the money after each
 * step: what a closing expects, what it finds missing or left over, and what ends up in the safe.
 * Sales are posted straight as movements in cents, while the routes take and return whole currency
 * units with decimals. The tests share one company, one safe and the same till, and some go on
 * from the balance or the open turn that the one before has left, so they must run in order. Later
 * ones measure against a balance taken at their start.
 */
import "../../core/zone.ts";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, expect, it, vi } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type {
  CaixasDeixadosResponseJson,
  FechamentoCaixaJson,
  FormasFechamentoResponseJson,
  ResumoGeralResponseJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { memberOf } from "../../core/access/companies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeTestCompanies, outcome } from "../../core/testCompanies.ts";
import { leftBy } from "../identity/shared/leaving.ts";
import "./accounts.rules.ts";
import "./closings.rules.ts";
import "./movements.rules.ts";
import "./till.rules.ts";
import { accountOf } from "./shared/accounts.ts";
import { balanceOf } from "./shared/balances.ts";
import { postMovement, reverseMovement } from "./shared/movements.ts";
import { TILL_SURPLUS } from "./shared/standardChart.ts";
import { currentTurn, totalsOf, turns } from "./shared/turns.ts";

/**
 * A dynamic import runs after all static ones, so the rules files above are loaded before the
 * routes.
 */
const { findRoute } = await import("../../core/routes.ts");
const { as, call, close, system } = makeTestCompanies([{ id: "loja", name: "Loja" }], findRoute);
afterAll(close);
const ana = as("loja.admin");
const post = <T>(path: string, body: object = {}) => call<T>(ana, "POST", `/fechamento-caixa/${path}`, body);
// A second manager of the same company, needed where two people decide at once and where a notice
// must reach someone other than the one who counted.
system.users.create(
  {
    name: "Eva",
    email: "eva@x.example",
    username: "eva",
    defaultOrgId: "loja",
    orgs: { loja: memberOf("loja", "admin") },
  },
  "eva",
);
const safe = ana.records(CaixaSchema).create({ nome: "Cofre", tipoMoeda: "BRL" }).id!;
/**
 * Reads the cash alone; Pix and card sales on the same account don't show up here.
 */
const cash = () => fromCents(balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "DINHEIRO" }));
const inSafe = () => fromCents(balanceOf(ana, safe));
/**
 * Goes past the till's routes, as a sale does. If no turn is open, such a movement opens one,
 * which many tests below rely on instead of an opening.
 */
const sell = (key: string, amount: number, tipoPagamento: string) =>
  postMovement(ana, { amount, tipoPagamento, source: "PEDIDO", sourceId: key, key, descricao: `Venda ${key}` });
/**
 * Counts and closes in one step. It reports no cash as left from before unless `more` overrides
 * that, and a kind that isn't passed is not the same as one passed as zero.
 */
const closeTill = async (dinheiro: number, more = {}) => {
  // Nobody opens and closes a till within a millisecond.
  await pause(2);
  return (await post<{ fechamentoCaixa: FechamentoCaixaJson }>("rapido", { dinheiro, deAntes: 0, ...more }))
    .fechamentoCaixa;
};

it("keeps a day at the till in balance, also when two managers accept at once", async () => {
  // Taken before the first movement, so that the summary further down covers the whole day.
  const start = new Date().toISOString();
  expect(await outcome(post("rapido", { dinheiro: 10 }))).toContain("Não há caixa aberto");
  await post("abertura", { valor: 100 });
  expect(await outcome(post("abertura", { valor: 100 }))).toContain("já está aberto");
  sell("1", 250_00, "DINHEIRO");
  sell("2", 80_00, "PIX");
  sell("3", 120_00, "CARTAO DEBITO");
  await post("suprimento", { valor: 50 });
  await post("sangria", { valor: 150, motivo: "Depósito" });
  expect(await outcome(post("sangria", { valor: 0 }))).toContain("maior que zero");
  // One cent more than the drawer holds: 100 + 250 + 50 - 150 = 250. The dot in the pattern stands
  // for whatever space the currency format puts after the sign.
  expect(await outcome(post("sangria", { valor: 250.01 }))).toMatch(/O caixa tem R\$.250,00 em dinheiro/);

  const closing = await closeTill(245, { pix: 80, cartaoDebito: 120 });
  // Expected are 250 in cash, 80 by Pix and 120 by card, 450 together. Counted are 245 + 80 + 120
  // = 445, which leaves -5.
  expect(closing).toMatchObject({ situacao: "PENDENTE", numero: 1, diferenca: -5, apurado: 450, informado: 445 });
  expect(closing.apuracoes).toContainEqual({
    id: "DINHEIRO",
    modalidade: "DINHEIRO",
    apurado: 250,
    informado: 245,
    diferenca: -5,
  });
  const general = await post<ResumoGeralResponseJson>("resumo-geral", {
    dataHoraInicial: start,
    dataHoraFinal: new Date().toISOString(),
  });
  // Unlike the closing, the summary keeps the ways apart: 100 change + 450 sales + 50 added = 600
  // in, 150 out, 450 left.
  expect(general).toMatchObject({
    trocoAbertura: 100,
    vendas: 450,
    quantidadeVendas: 3,
    suprimentos: 50,
    totalEntradas: 600,
    sangrias: 150,
    totalSaidas: 150,
    saldo: 450,
    diferenca: -5,
  });

  // The currency format may put a special space into the title, so each white space is made a
  // plain one before comparing.
  const notices = (id = "eva") => inboxOf(ana, id).map(({ title, read }) => [title?.replace(/\s/g, " "), read]);
  // Ana has counted it herself.
  expect([notices(), notices(ana.user.id)]).toEqual([[["Fechamento de caixa nº 1: faltam R$ 5,00", false]], []]);
  const decision = { id: closing.id, realizarSangria: true, caixaDestinoId: safe, lancaFalta: true };
  const accept = () => outcome(call(as("eva"), "POST", "/fechamento-caixa/aceita", decision));
  // Either call may win, hence the sorting. The other must be told who was first, and must not
  // move the money a second time.
  expect((await Promise.all([accept(), accept()])).toSorted()).toEqual([
    expect.stringContaining("já foi aceito por Eva"),
    "done",
  ]);
  // The 5 missing are booked and the 245 counted go to the safe, so 250 - 5 - 245 leaves nothing
  // in the till.
  expect([inSafe(), cash()]).toEqual([245, 0]);
  // The decision has also marked the notice as read.
  expect(notices()).toEqual([["Fechamento de caixa nº 1: faltam R$ 5,00", true]]);
});

it("misses a Pix at the bank, where it had arrived, and none where nobody has counted them", async () => {
  const account = ana.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!;
  const sale = { source: "PEDIDO", sourceId: "lost", key: "lost", tipoPagamento: "PIX", descricao: "Venda" } as const;
  // Both sales lie on the bank's account and not on the till's, yet the closing of the till still
  // accounts for them.
  postMovement(ana, { ...sale, account, amount: 70_00 });
  postMovement(ana, { ...sale, key: "found", account, amount: 30_00 });
  const { id: first } = await closeTill(0);
  // A new turn is open by the time the first closing is rejected, so the next count covers the
  // rejected period along with this turn.
  await post("abertura", { valor: 0 });
  await post("rejeita", { id: first, motivo: "Conte de novo" });
  // Of the 100 that came in by Pix only 30 are found. The missing 70 are taken from the bank's
  // account, where they had been booked, which leaves 30 there.
  const { id } = await closeTill(0, { pix: 30 });
  await post("aceita", { id, lancaFalta: true });
  expect(balanceOf(ana, account)).toBe(30_00);
  postMovement(ana, { ...sale, key: "uncounted", account, amount: 50_00 });
  // No Pix is passed here, so nobody has looked for any and the 50 can't be missing: 30 + 50 = 80
  // stay at the bank.
  await post("aceita", { id: (await closeTill(0)).id, lancaFalta: true });
  expect(balanceOf(ana, account)).toBe(80_00);
});

it("counts a rejected period again with the next closing, and no acceptance in a later turn", async () => {
  sell("4", 30_00, "DINHEIRO");
  // The sale alone has opened this turn.
  expect(currentTurn(ana)).toMatchObject({ aberto: true });
  const wrong = await closeTill(3);
  sell("5", 12_00, "DINHEIRO");
  // A reason made of blanks counts as none.
  expect(await outcome(post("rejeita", { id: wrong.id, motivo: "  " }))).toContain("Informe o motivo");
  await post("rejeita", { id: wrong.id, motivo: "Contado errado" });
  expect(await outcome(post("vale-diferenca", { id: wrong.id }))).toContain("foi rejeitado");
  const again = await closeTill(44);
  // The rejected closing's 30 come back into this count with the 12 sold since: 42 expected, 44
  // counted, 2 too many.
  expect(again).toMatchObject({ apurado: 42, diferenca: 2 });
  expect(turns(ana).count({ match: { aberto: true } })).toBe(0);
  // Must exist before the acceptance, which looks for this chart account to book the surplus on.
  ana.records(PlanoContaSchema).create({ codigo: "1", nome: TILL_SURPLUS, tipo: "R" });
  await post("aceita", { id: again.id, realizarSangria: true, caixaDestinoId: safe });
  // The surplus of 2 is booked in and then 44 go to the safe: 245 + 44 = 289.
  expect([inSafe(), cash()]).toEqual([289, 0]);
  expect(ana.records(MovimentoCaixaSchema).list({ match: { source: "ACERTO", sourceId: again.id } })).toMatchObject([
    { valor: 2, planoContaNome: TILL_SURPLUS },
  ]);
  await post("abertura", {});
  // The surplus and the withdrawal were booked on acceptance, after the turn had ended. Were they
  // counted in the next one, it would not start from zero.
  expect(await closeTill(0)).toMatchObject({ apurado: 0, diferenca: 0 });
});

it("makes no new money of what stayed in the till", async () => {
  sell("6", 70_00, "DINHEIRO");
  const closing = await closeTill(70);
  // Accepted without a withdrawal, so the 70 stay where they are.
  await post("aceita", { id: closing.id });
  expect(await post("situacao")).toMatchObject({ dinheiroNoCaixa: 70 });
  await post("abertura", { valor: 100 });
  // The 70 that stayed are part of the 100 typed, so only 30 are new. Adding the full opening
  // would show 170.
  expect(cash()).toBe(100);
  expect(await post("situacao")).toMatchObject({ dinheiroNoCaixa: 0, turno: { comAbertura: true } });
  await post("sangria", { valor: 100, caixaId: safe });
  // The 100 join the 289 that the safe held. The turn is not closed here and carries on into the
  // next test.
  expect([inSafe(), cash()]).toEqual([389, 0]);
});

it("makes no new money of the change that stays while its closing waits", async () => {
  const before = inSafe();
  // The turn still open from before has 100 in and 100 out, which cancel out, so 500 is all that
  // is expected.
  sell("9", 500_00, "DINHEIRO");
  const first = await closeTill(500);
  await post("abertura", { valor: 150 });
  // The 150 are taken out of the 500 that wait for a decision, so the cash in the till doesn't
  // grow.
  expect(cash()).toBe(500);
  await post("aceita", { id: first.id, realizarSangria: true, caixaDestinoId: safe });
  // The closing counted 500, but 150 of them already serve as change in the next turn. Only 350
  // can go to the safe.
  expect([inSafe() - before, cash()]).toEqual([350, 150]);

  // Counted wrong: the two turns are counted again as one, and its change once.
  const second = await closeTill(140);
  await post("abertura", { valor: 100 });
  sell("10", 20_00, "DINHEIRO");
  await post("rejeita", { id: second.id, motivo: "Conte de novo" });
  const third = await closeTill(170);
  // The 150 of the rejected turn and the 20 sold since make 170. The 100 opened with in between
  // were part of the 150; counted again, they would make it 270.
  expect(third).toMatchObject({ apurado: 170, diferenca: 0 });
  await post("abertura", { valor: 30, veioDeFora: true });
  // This change is said to come from outside, so it is added to the 170 that wait instead of being
  // taken out of them.
  expect(cash()).toBe(200);
  await post("aceita", { id: third.id, realizarSangria: true, caixaDestinoId: safe });
  await post("sangria", { valor: 30, caixaId: safe });
  // 350 went before, then the 170 of the closing and the 30 brought in: 550.
  expect([inSafe() - before, cash()]).toEqual([550, 0]);
  expect(await closeTill(0)).toMatchObject({ diferenca: 0 });
});

it("takes what stayed in the drawer as it is said, with or without what was paid with it since", async () => {
  // The drawer held 100, and 30 were withdrawn later. The cashier may name the 100 from before
  // that withdrawal or the 70 that were left after it.
  for (const [deAntes, pix] of [
    [100, 0],
    [70, 0],
    // Typed as cash.
    [70, 40],
  ] as const) {
    sell(`stayed ${deAntes} ${pix}`, 100_00, "DINHEIRO");
    const first = await closeTill(100);
    await post("sangria", { valor: 30, caixaId: safe });
    sell(`new ${deAntes} ${pix}`, 50_00, "DINHEIRO");
    // The drawer holds 100 - 30 + 50 = 120. In the last round 40 of them are reported as Pix,
    // though no Pix was sold, and 80 + 40 still make up the total.
    const second = await closeTill(120 - pix, { deAntes, pix });
    // Whichever figure was typed, 70 is what came over from before.
    expect([second.diferenca, second.veioDeAntes]).toEqual([0, 70]);
    for (const { id } of [first, second]) await post("aceita", { id, realizarSangria: true, caixaDestinoId: safe });
    expect(cash()).toBe(0);
  }
});

it("counts once what stayed in the drawer when the next shift typed its usual change", async () => {
  const before = inSafe();
  sell("14", 350_00, "DINHEIRO");
  const first = await closeTill(350);
  await post("abertura", { valor: 200 });
  sell("15", 30_00, "DINHEIRO");
  const second = await closeTill(380);
  // All 350 had stayed, while only 200 were typed as change, so another 150 came from before: 200
  // + 150 + 30 = 380.
  expect(second).toMatchObject({ diferenca: 0, veioDeAntes: 150 });
  for (const { id } of [first, second]) await post("aceita", { id, realizarSangria: true, caixaDestinoId: safe });
  // Each of the two closings takes its own share to the safe, 380 together and not 350 + 380.
  expect([inSafe() - before, cash()]).toEqual([380, 0]);
});

it("fills up the usual change from the safe after a part of it was spent", async () => {
  await post("abertura", { valor: 200, caixaId: safe });
  await post("sangria", { valor: 180, motivo: "Combustível" });
  // Read after the first 200 have left the safe, so they are no part of the difference below.
  const before = inSafe();
  const { id } = await closeTill(20);
  await post("aceita", { id, realizarSangria: true, caixaDestinoId: safe });
  await post("abertura", { valor: 200 });
  // The 20 that were left go into the safe and 200 come out for the new change, 180 less in all,
  // though this opening names no account to take them from.
  expect([inSafe() - before, cash()]).toEqual([-180, 200]);
  await post("aceita", { id: (await closeTill(200)).id, realizarSangria: true, caixaDestinoId: safe });
});

it("finds the change in what the last shift took and did not count", async () => {
  sell("12", 140_00, "DINHEIRO");
  const turn = currentTurn(ana)!;
  turns(ana).update(turn.id!, { ...turn, inicio: "2027-03-29T21:30:00-03:00" });
  await post("abertura", { valor: 100 });
  sell("13", 20_00, "DINHEIRO");
  const closing = await closeTill(160);
  // The change of 100 is found in the 140 that were taken and not counted, so 140 + 20 = 160 are
  // expected and not 260.
  expect(closing).toMatchObject({ diferenca: 0 });
  await post("aceita", { id: closing.id, realizarSangria: true, caixaDestinoId: safe });
  expect(cash()).toBe(0);
});

it("counts the change that turns hand on once in the day's summary", async () => {
  // Each movement of an account has a millisecond of its own, so that the last ones may stand a little ahead.
  await pause(30);
  const start = new Date().toISOString();
  // The end lies a second ahead, so that movements whose own millisecond runs ahead of the clock
  // are still included.
  const general = () =>
    post<ResumoGeralResponseJson>("resumo-geral", {
      dataHoraInicial: start,
      dataHoraFinal: new Date(Date.now() + 1000).toISOString(),
    });
  // Whatever is left in the till is carried through the sums, so the test doesn't depend on
  // starting from zero.
  const first = cash();
  await post("abertura", { valor: first + 200 });
  sell("d1", 500_00, "DINHEIRO");
  const morning = await closeTill(first + 700);
  await post("abertura", { valor: 200 });
  sell("d2", 30_00, "DINHEIRO");
  // The second opening hands on 200 of the first turn's money, so the day's change stays at 200
  // above the start and is not 400. The total is that plus 500 + 30.
  expect(await general()).toMatchObject({
    trocoAbertura: first + 200,
    vendas: 530,
    totalEntradas: first + 730,
    saldo: first + 730,
    formasPagamento: [{ modalidade: "DINHEIRO", valor: first + 730 }],
  });
  expect(cash()).toBe(first + 730);
  // The turn is counted again, together with the one that has its change.
  await post("rejeita", { id: morning.id, motivo: "Contado errado" });
  // Rejecting the closing alters none of the sums, and the change handed on must not turn up as
  // money out.
  expect(await general()).toMatchObject({ trocoAbertura: first + 200, totalSaidas: 0, saldo: first + 730 });
  // Both turns are counted as one: 200 + 500 + 30 on top of what was there at the start.
  const noon = await closeTill(first + 730);
  await post("aceita", { id: noon.id, realizarSangria: true, caixaDestinoId: safe });
  // The change had stayed in the drawer after all.
  await post("abertura", { valor: 50 });
  // The till was emptied on acceptance, so these 50 are new change: 200 + 50.
  expect(await general()).toMatchObject({ trocoAbertura: first + 250, sangrias: first + 730, saldo: 50 });
  expect(cash()).toBe(50);
  await post("aceita", { id: (await closeTill(50)).id, realizarSangria: true, caixaDestinoId: safe });
  // The cash was left in the drawer while the till was opened and closed.
  sell("d3", 80_00, "DINHEIRO");
  const kept = await closeTill(80);
  await post("aceita", { id: kept.id });
  // Opened without an amount and closed with nothing counted, while the 80 still lie in the
  // drawer.
  await post("abertura");
  await post("aceita", { id: (await closeTill(0)).id });
  await post("abertura", { valor: 80 });
  // The 80 typed are those that had stayed, so they add nothing to the day's change.
  expect(await general()).toMatchObject({ trocoAbertura: first + 250, saldo: 80 });
  await post("aceita", { id: (await closeTill(80)).id, realizarSangria: true, caixaDestinoId: safe });
  // What the count had lacked is no part of the next change.
  await post("abertura", { valor: 50 });
  // 20 of the 50 are missing, and the acceptance doesn't ask to book them.
  await post("aceita", { id: (await closeTill(30)).id, realizarSangria: true, caixaDestinoId: safe });
  await post("abertura", { valor: 50 });
  // The next 50 are new in full, since the 20 nobody found can't be in the drawer: 250 + 50 + 50.
  expect(await general()).toMatchObject({ trocoAbertura: first + 350 });
  await post("aceita", { id: (await closeTill(50)).id, realizarSangria: true, caixaDestinoId: safe });
});

it("gives money back from the till that has it, whoever cancels the sale", async () => {
  const config = newConfig();
  // From here on each user has a till of their own. Nothing further down switches this off again,
  // so the remaining tests run with it.
  ana
    .records(ConfigSchema)
    .create({ ...config, nome: "Loja", vendas: { ...config.vendas, caixaPorUsuario: true } } as ConfigJson, "loja");
  // Copies the rights of the first user, so that only the till differs.
  system.users.create({ ...ana.user, id: "rui", name: "Rui", email: "rui@x.example", username: "rui" }, "rui");
  const rui = as("rui", "loja");
  const sold = ["7", "8"].map((key) =>
    postMovement(rui, { amount: 40_00, source: "PEDIDO", sourceId: key, key, descricao: `Venda ${key}` }),
  );
  reverseMovement(ana, sold[0].id!, "Desistência");
  const { fechamentoCaixa } = await call<{ fechamentoCaixa: FechamentoCaixaJson }>(
    rui,
    "POST",
    "/fechamento-caixa/rapido",
    { dinheiro: 40 },
  );
  // One of the two sales of 40 was given back out of his till, which leaves 40. The one who
  // cancelled it got no turn opened for it.
  expect([fechamentoCaixa.apurado, currentTurn(ana)]).toEqual([40, undefined]);
  // His money was counted and waits: what is given back now comes from there, since she has no till.
  reverseMovement(ana, sold[1].id!, "Desistência");
  expect(currentTurn(ana)).toBeUndefined();
  // Who has a drawer of her own hands the cash over her counter; what came in otherwise leaves the turn that has it.
  const [cash, pix] = ["DINHEIRO", "PIX"].map((tipoPagamento) =>
    postMovement(rui, {
      amount: 40_00,
      tipoPagamento,
      source: "PEDIDO",
      sourceId: `own ${tipoPagamento}`,
      key: `own ${tipoPagamento}`,
      descricao: "Venda 9",
    }),
  );
  await post("abertura", { valor: 100, veioDeFora: true });
  for (const { id } of [cash, pix]) reverseMovement(ana, id!, "Desistência");
  const held = [ana, rui].map((who) => Object.fromEntries(totalsOf(who, currentTurn(who)!)));
  // She opened with 100 and paid 40 in cash, which leaves 60, and his 40 in cash stay with him.
  // The Pix leaves his turn, where it had come in, and ends there at zero.
  expect(held).toEqual([{ DINHEIRO: 60_00 }, { DINHEIRO: 40_00, PIX: 0 }]);
  await closeTill(60);
});

it("names on receipts how was paid, in words", async () => {
  // With no turn open, the sale opens one, and nothing here closes it.
  const { id } = sell("receipt", 10_00, "CARTAO CREDITO");
  const { response } = await call<{ response: { data: string } }>(ana, "POST", "/movimento-caixa/comprovante", {
    ids: [id],
  });
  expect(response.data).toContain("Cartão de crédito");
});

it("counts in a turn only what its drawer gives or gets, whatever the office moves meanwhile", async () => {
  // Clears away a turn that is still open; otherwise the check that the office's movements open
  // none would fail.
  if (currentTurn(ana)) await closeTill(0);
  const transfer = (valor: number, tipoPagamento: string) =>
    call(ana, "POST", "/movimento-caixa/transferencia", {
      caixaOrigemId: accountOf(ana).id,
      caixaDestinoId: safe,
      itens: [{ valor, tipoPagamento }],
    });
  await transfer(30, "PIX");
  await call(ana, "POST", "/movimento-caixa", {
    movimentoCaixa: { descricao: "Tarifa do Pix", valor: 2, operacao: "d", tipoPagamento: "PIX" },
  });
  // Neither a transfer nor a fee by Pix touches the drawer, so no turn has begun.
  expect(currentTurn(ana)).toBeUndefined();
  await post("abertura", { valor: 100, veioDeFora: true });
  await transfer(500, "PIX");
  // More than the 100 in the drawer, so this cash can't have been taken from it.
  await transfer(500, "DINHEIRO");
  await transfer(20, "DINHEIRO");
  const closing = await closeTill(60);
  const codes = ana
    .records(MovimentoCaixaSchema)
    .list()
    .map(({ code }) => code);
  // Movements posted in quick succession must still get codes of their own.
  expect(new Set(codes).size).toBe(codes.length);
  // Of all the transfers only the 20 in cash left the drawer: 100 - 20 = 80 expected, 60 counted.
  expect(closing).toMatchObject({ apurado: 80, diferenca: -20 });
  const update = (apuracao: object, paths: string[]) =>
    call(ana, "PUT", "/fechamento-caixa/apuracao", {
      fechamentoCaixaId: closing.id,
      id: "DINHEIRO",
      apuracao,
      updateMask: { paths },
    });
  // The mask names only the kind of payment, so the amount counted must stay at 60.
  expect(await update({ modalidade: "DINHEIRO" }, ["modalidade"])).toMatchObject({ apuracao: { informado: 60 } });
  await pause(2);
  expect(await update({ informado: 80 }, ["informado"])).toMatchObject({ apuracao: { informado: 80, diferenca: 0 } });
  // Whoever still has 60 before him accepts no 80.
  expect(await outcome(post("aceita", { id: closing.id, visto: closing }))).toMatch(
    /mudou .+ agora é R\$.80,00 contados/,
  );
});

it("lets the owner count the drawer of a cashier who was taken out with it open, and says who did", async () => {
  const lia = { ...ana.user, id: "lia", name: "Lia", email: "lia@x.example", username: "lia" };
  system.users.create(lia, "lia");
  // No kind of payment is given, and the amount is treated as cash, as the next expectation on
  // what she leaves behind shows.
  postMovement(as("lia", "loja"), {
    amount: 206_35,
    source: "PEDIDO",
    sourceId: "lia",
    key: "lia",
    descricao: "Venda",
  });
  const pix = { source: "PEDIDO", sourceId: "pix", key: "pix", tipoPagamento: "PIX", descricao: "Venda" } as const;
  const { id: paid } = postMovement(as("lia", "loja"), { ...pix, amount: 40_00 });
  const { id: turnoId } = turns(ana).first({ match: { operadorId: "lia", aberto: true } })!;
  expect(leftBy(ana, "lia")).toEqual([expect.stringMatching(/^R\$ 206,35 em dinheiro/)]);
  // As long as she may work at a till herself, an admin can't close it for her.
  expect(await outcome(post("rapido", { turnoId, dinheiro: 206.35 }))).toContain("quem o abriu pode fechá-lo");
  const left = () => call<CaixasDeixadosResponseJson>(ana, "GET", "/fechamento-caixa/deixados");
  // Her turn is open, but it is from today and she can still close it, so it isn't listed as left
  // behind.
  expect((await left()).caixas).toEqual([]);
  // Who may no longer work at a till can't close it.
  system.users.update("lia", { ...lia, orgs: { loja: { ...lia.orgs!.loja, groupId: "" } } });
  expect((await left()).caixas).toMatchObject([{ turno: { id: turnoId } }]);
  system.users.update("lia", lia);
  // Who went home without closing it is not waited for.
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  expect((await left()).caixas).toContainEqual({
    turno: expect.objectContaining({ id: turnoId }),
    dinheiro: 206.35,
    esquecido: true,
  });
  // Back to the real time before anything else is booked, or the reversal and the closing would be
  // dated tomorrow.
  vi.useRealTimers();
  system.users.update("lia", { ...lia, orgs: {} });
  // Nobody has taken the slip out of her till whose money the owner has given back.
  reverseMovement(ana, paid!, "Desistência");
  // The Pix was given back, so 40 - 40 = 0 are expected, yet its slip is still counted with 40.
  // The closing lists it among what went back and finds no surplus. It also keeps apart whose till
  // it was and who counted it.
  expect(await closeTill(206.35, { turnoId, pix: 40 })).toMatchObject({
    operadorNome: "Lia",
    contadoPorNome: ana.user.name,
    diferenca: 0,
    voltaram: [{ modalidade: "PIX", valor: 40, descricao: "Estorno: Venda" }],
  });
});

it("expects of the next turn what really lies in the drawer", async () => {
  if (currentTurn(ana)) await closeTill(0);
  // Accepts whatever closings still wait; `outcome` turns the refusal of those already decided
  // into text, so the loop goes on.
  for (const { id } of (await post<{ fechamentoCaixaList: FechamentoCaixaJson[] }>("list", {})).fechamentoCaixaList)
    await outcome(post("aceita", { id, realizarSangria: true, caixaDestinoId: safe }));
  // Brings the cash to exactly zero in whichever direction is needed. This may open a turn, which
  // is why one is closed again right after.
  if (cash() > 0) await post("sangria", { valor: cash(), caixaId: safe });
  else if (cash() < 0) await post("suprimento", { valor: -cash() });
  if (currentTurn(ana)) await closeTill(0);
  const before = inSafe();

  // The goods come back when their money is counted already.
  const [sold] = [sell("r1", 300_00, "DINHEIRO"), sell("r2", 100_00, "DINHEIRO")];
  const counted = await closeTill(400);
  reverseMovement(ana, sold!.id!, "Desistência");
  const { fechamentoCaixa } = await post<{ fechamentoCaixa: FechamentoCaixaJson }>("aceita", {
    id: counted.id,
    realizarSangria: true,
    caixaDestinoId: safe,
  });
  // 400 were counted, but 300 have left since, so only the 100 really there are withdrawn. The
  // closing names the reason.
  expect(fechamentoCaixa).toMatchObject({ sangria: 100, saidasDepois: "Estorno: Venda r1" });
  sell("r3", 100_00, "DINHEIRO");
  const next = await closeTill(100);
  // The 300 were settled with the closing before. Taken from this turn as well, they would make
  // 100 - 300 = -200 expected.
  expect(next).toMatchObject({ apurado: 100, diferenca: 0 });
  await post("aceita", { id: next.id, realizarSangria: true, caixaDestinoId: safe });
  expect([inSafe() - before, cash()]).toEqual([200, 0]);

  // Nobody counts a Pix that went back after its own turn.
  const pix = sell("p1", 70_00, "PIX");
  await closeTill(0, { pix: 70 });
  reverseMovement(ana, pix.id!, "Desistência");
  // The 70 had been counted in the turn before, so their return must not make this one expect -70.
  expect(await closeTill(0)).toMatchObject({ apurado: 0, diferenca: 0 });
  // Two went back, of which one is entered again: its slip was counted already.
  const [other, wrong] = [sell("p2", 50_00, "PIX"), sell("p3", 30_00, "PIX")];
  await closeTill(0, { pix: 80 });
  for (const { id } of [other, wrong]) reverseMovement(ana, id!, "Desistência");
  sell("p4", 30_00, "PIX");
  sell("p5", 20_00, "PIX");
  // The new 30 match one of the two that went back, and their slip was counted with the 80. Only
  // the 20 remain to be counted, instead of 50.
  expect(await closeTill(0, { pix: 20 })).toMatchObject({ apurado: 20, diferenca: 0 });

  // What was paid by Pix was typed as cash, and 5.00 are missing that nobody books.
  sell("r4", 260_00, "DINHEIRO");
  const mixed = await closeTill(195, { pix: 60 });
  // 195 + 60 = 255 against 260 sold. The wrong kind evens out over the total, so what remains is
  // the 5 really missing.
  expect(mixed.diferenca).toBe(-5);
  await post("aceita", { id: mixed.id, realizarSangria: true, caixaDestinoId: safe });
  expect(await post("situacao")).toMatchObject({ dinheiroNoCaixa: 0 });
  // The safe had gained 200, and 195 were added. The till must still end at zero, although 60 were
  // typed as Pix and 5 were not booked. The sum is made of decimals, hence the tolerance.
  expect([inSafe() - before, cash()]).toEqual([expect.closeTo(395), 0]);

  // Beside money that was typed as another kind, cash leaves for a sale that was called off, and its Pix has no slip.
  const calledOff = [sell("r6", 10_00, "DINHEIRO"), sell("p7", 3_00, "PIX")];
  sell("r7", 90_00, "DINHEIRO");
  // 10 + 93 equals the 103 sold, but only the first 10 were reported as cash; the other 90 went
  // under Pix beside the 3.
  const typed = await closeTill(10, { pix: 93 });
  await post("aceita", { id: typed.id });
  for (const { id } of calledOff) reverseMovement(ana, id!, "Desistência", { isCalledOff: true });
  // Only the 10 in cash leave, and they are just what the till still had.
  expect(cash()).toBe(0);
  sell("r8", 90_00, "DINHEIRO");
  // Again 90 in cash are reported as Pix. The 3 given back must not disturb the total.
  expect(await closeTill(0, { pix: 90 })).toMatchObject({ diferenca: 0 });

  // A Pix of the day before that went back hides none that was forgotten.
  const yesterdays = sell("p8", 17_00, "PIX");
  await closeTill(0, { pix: 17 });
  reverseMovement(ana, yesterdays.id!, "Desistência");
  for (const [id, cents] of Object.entries({ p9: 20_00, p10: 5_00 })) sell(id, cents, "PIX");
  // 20 + 5 came in and 20 were found. The 17 that went back belong to a closed turn and can't
  // cover the 5.
  expect(await closeTill(0, { pix: 20 })).toMatchObject({ diferenca: -5 });

  // A Pix of an earlier turn is corrected to less, since a part of the work was never done: nobody received it anew.
  const whole = sell("p11", 2550_00, "PIX");
  await closeTill(0, { pix: 2550 });
  reverseMovement(ana, whole.id!, "Desistiu da coroa");
  const sale = { source: "PEDIDO", sourceId: "p11", tipoPagamento: "PIX", descricao: "Venda p11" } as const;
  // Booked for the same sale as the amount taken back, but under another key, so it is a movement
  // of its own.
  postMovement(ana, { ...sale, key: "less", amount: 950_00 });
  sell("p12", 220_00, "PIX");
  // The 950 were part of the 2550 counted before, so only the 220 are expected, not 1170.
  expect(await closeTill(0, { pix: 220 })).toMatchObject({ apurado: 220, diferenca: 0 });

  // Nor was a Pix that had been typed as a card, and counted as one; another one that is missing is told all the same.
  const card = sell("p13", 300_00, "CARTAO DEBITO");
  await closeTill(0, { cartaoDebito: 300 });
  reverseMovement(ana, card.id!, "Foi Pix");
  postMovement(ana, { ...sale, sourceId: "p13", key: "as Pix", amount: 300_00 });
  sell("p14", 7_00, "PIX");
  // The 300 were counted earlier as a card payment and are not asked for again under their new
  // kind. The 7 are new and missing.
  expect(await closeTill(0, { pix: 0 })).toMatchObject({ diferenca: -7 });

  // A slip that nobody has taken out is no surplus that could stand for missing cash.
  const gone = sell("p6", 40_00, "PIX");
  reverseMovement(ana, gone.id!, "Desistência");
  sell("r5", 10_00, "DINHEIRO");
  const short = await closeTill(5, { pix: 40 });
  // The slip of 40 belongs to a sale given back in this same turn, so it is explained and adds
  // nothing. Set against the cash, it would turn 5 missing into 35 too many.
  expect(short.diferenca).toBe(-5);
  await post("aceita", { id: short.id, realizarSangria: true, caixaDestinoId: safe });
});

it("counts again without what was typed by mistake, and leaves an accepted closing as it was", async () => {
  const before = cash();
  const spend = () =>
    call<{ movimentoCaixa: { id: string } }>(ana, "POST", "/movimento-caixa", {
      movimentoCaixa: { descricao: "Café", valor: 50, operacao: "d" },
    }).then(({ movimentoCaixa }) => movimentoCaixa.id);
  const remove = (id: string) => outcome(call(ana, "DELETE", `/movimento-caixa/${id}`));
  sell("t1", 200_00, "DINHEIRO");
  const [once, twice] = [await spend(), await spend()];
  const counted = await closeTill(150);
  // 200 - 50 - 50 = 100 are expected and 150 counted, 50 too many. Removing the expense typed
  // twice is still possible while the closing waits.
  expect([counted.diferenca, await remove(twice)]).toEqual([50, "done"]);
  const { fechamentoCaixa } = await post<{ fechamentoCaixa: FechamentoCaixaJson }>("aceita", {
    id: counted.id,
    realizarSangria: true,
    caixaDestinoId: safe,
  });
  // Accepting works out the expected amount anew, 200 - 50 = 150, so the surplus is gone and
  // nothing is booked for it.
  expect([fechamentoCaixa.diferenca, cash() - before]).toEqual([0, 0]);
  // The other expense is part of an accepted closing, and deleting it would change what was
  // decided.
  expect(await remove(once)).toContain("já foi aceito");
});

it("expects no cash of a cashier that was rung up by mistake, and taken back once he had counted", async () => {
  const before = cash();
  const wrong = sell("w1", 80_00, "DINHEIRO");
  const { id } = await closeTill(0);
  reverseMovement(ana, wrong.id!, "Engano");
  const { fechamentoCaixa } = await post<{ fechamentoCaixa: FechamentoCaixaJson }>("aceita", { id });
  // When counted, 80 were missing. With the sale taken back nothing is expected any more, so no
  // shortage is left, no cash moves, and the reversal has opened no turn.
  expect([fechamentoCaixa.diferenca, cash() - before, currentTurn(ana)]).toEqual([0, 0, undefined]);
});

it("keeps the chart account that a colleague gave a movement, when its note is saved from a page opened before", async () => {
  const rent = ana.records(PlanoContaSchema).create({ codigo: "9", nome: "Aluguel de sala", tipo: "D" });
  const save = (movimentoCaixa: object) =>
    call<{ movimentoCaixa: object }>(ana, "PUT", "/movimento-caixa", { movimentoCaixa });
  const { movimentoCaixa: opened } = await call<{ movimentoCaixa: { id: string } }>(ana, "POST", "/movimento-caixa", {
    movimentoCaixa: { caixa: safe, valor: 10, operacao: "d", descricao: "Sala", tipoPagamento: "PIX" },
  });
  await pause(2);
  await save({ ...opened, planoContaId: rent.id, planoContaNome: rent.nome });
  // `opened` dates from before the chart account was set and doesn't carry it. Saving the note
  // from this old copy must not clear what was set meanwhile.
  expect((await save({ ...opened, obs: "Recibo 12" })).movimentoCaixa).toMatchObject({
    obs: "Recibo 12",
    planoContaId: rent.id,
  });
});

it("prints the day of an account under its new name, and takes no money for one that was switched off", async () => {
  const accounts = ana.records(CaixaSchema);
  const { id = "" } = accounts.create({ nome: "Poupança", tipoMoeda: "BRL" });
  const type = (caixa: string) =>
    outcome(
      call(ana, "POST", "/movimento-caixa", {
        movimentoCaixa: { caixa, valor: 30, operacao: "c", descricao: "Depósito", tipoPagamento: "PIX" },
      }),
    );
  expect(await type(id)).toBe("done");
  accounts.update(id, { ...accounts.get(id), nome: "Reserva" });
  // The page still has the former name.
  const { response } = await call<{ response: { data: string } }>(ana, "POST", "/movimento-caixa/report", {
    listMovimentoCaixaRequest: {
      caixaNome: "Poupança",
      createdAtGte: new Date().toISOString(),
      filter: { conditions: [{ fieldName: "caixa", operator: "EQUALS", value: id }] },
    },
  });
  expect(response.data).toMatch(/"caixaNome":"Reserva".*"saldoFinal":30/);
  accounts.update(id, { ...accounts.get(id), inativo: true });
  expect(await type(id)).toContain('"Reserva" está inativa');
  const move = (caixaOrigemId: string, caixaDestinoId: string) =>
    outcome(call(ana, "POST", "/movimento-caixa/transferencia", { caixaOrigemId, caixaDestinoId, valor: 30 }));
  // An account that was switched off takes nothing in, but the 30 it still holds can be moved out.
  expect([await move(safe, id), await move(id, safe)]).toEqual([expect.stringContaining("está inativa"), "done"]);
});

it("calls once for each R$ 50 that wrong change comes to", async () => {
  let called = 0;
  for (const day of Array.from({ length: 25 }).keys()) {
    await post("abertura", {});
    sell(`change ${day}`, 900_00, "DINHEIRO");
    const { id } = await closeTill(894);
    // Looked up before the acceptance, since that marks the notice as read. A notice already read
    // at this point is one that called nobody.
    called += Number(!inboxOf(ana, "eva").find(({ actionUrl }) => actionUrl?.endsWith(id!))!.read);
    await post("aceita", { id, realizarSangria: true, caixaDestinoId: safe, lancaFalta: true });
  }
  // Each day is 900 - 894 = 6 short, and 25 * 6 = 150 holds 50 three times.
  expect(called).toBe(3);
});

it("takes a debt that the owner has received by Pix at the till for no surplus, and for nothing that she has to count", async () => {
  const account = ana
    .records(CaixaSchema)
    .create({ nome: "Outro banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!;
  // Books the debt on the bank's account, not on the till's, with its amount in cents.
  const receive = (key: string) =>
    postMovement(ana, {
      source: "TITULO",
      sourceId: key,
      key,
      tipoPagamento: "PIX",
      descricao: "Conta",
      account,
      amount: 211_80,
    });
  const results: unknown[] = [];
  // Counted with the slips; seen in the bank only; counted, while cash was missing, or had been typed as Pix.
  for (const [index, [dinheiro, pix, typed = 0]] of [
    [10, 211.8],
    [10, 0],
    [0, 211.8],
    [260, 211.8, 250],
  ].entries()) {
    sell(`beside ${index}`, 10_00, "DINHEIRO");
    if (typed) sell(`typed ${index}`, 100 * typed, "PIX");
    receive(`debt ${index}`);
    const { id, apurado, diferenca } = await closeTill(dinheiro, { pix });
    const { formasPagamento = [] } = await post<FormasFechamentoResponseJson>("formas", { id });
    results.push([apurado, diferenca, formasPagamento.length]);
    await post("aceita", { id, realizarSangria: true, caixaDestinoId: safe, lancaFalta: true });
  }
  // If the slip is counted, the debt joins the expected amount: 10 + 211.80 = 221.80. If it isn't,
  // the debt is left out and not reported missing. In the third case only the 10 in cash are
  // missing. In the last, 10 + 250 + 211.80 = 471.80 agrees, as the 250 are found in cash.
  expect(results).toEqual([
    [221.8, 0, 2],
    [10, 0, 1],
    [221.8, -10, 2],
    [471.8, 0, 2],
  ]);
  // Although each closing was accepted with its shortage booked, none of that touched the four
  // debts at the bank.
  expect(balanceOf(ana, account)).toBe(4 * 211_80);
});
