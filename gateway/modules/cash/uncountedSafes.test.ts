/*
 * Runs whole companies through simulated weeks and reads in the boss's inbox which accounts the
 * word of the week asks to count. Each round books money as the cashier or the office, calls
 * tellWeek under a faked date and looks for the account's name. The tests share the company
 * "change" and the user caio.change, whom the first one creates, so they need their order. The
 * later ones start 200 and 400 days on, so that their weeks lie after those already booked.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";

let shops: TestCompanies;
beforeAll(async () => {
  shops = await makeWholeCompanies(["change", "emptied"].map((id) => ({ id, name: id })));
});
afterAll(() => shops.close());

// In "change" the first deposit is of day 1. The word of week 3 comes on day 28, when it is not
// yet four weeks old; that of week 4, on day 35, asks. The balance is then 1.500, and taking back
// the four deposits of the last 28 days still leaves 300, so the safe does not count as emptied.
it.each([
  ["change", [4, 17]],
  ["emptied", []],
])("a safe is asked to be counted once in a while, but not one that is emptied: %s", async (id, asked) => {
  const boss = shops.as(`${id}.admin`);
  const user = { name: "Caio", email: `caio@${id}.example`, username: `caio.${id}`, defaultOrgId: id };
  shops.system.users.create({ ...user, orgs: { [id]: memberOf(id, "cashier") } }, user.username);
  const caio = shops.as(user.username);
  const caixaId = boss.records(CaixaSchema).create({ nome: "Cofre", tipoMoeda: "BRL" }).id!;
  const start = Date.now();
  const weeks: number[] = [];
  let last = "";
  for (let week = 0; week < 19; week++) {
    // Only Date is faked, so that the awaited calls still run on real timers.
    vi.useFakeTimers({ toFake: ["Date"], now: start + (7 * week + 1) * 86_400_000 });
    postMovement(caio, { amount: 500_00, source: "PEDIDO", sourceId: `${week}`, key: `${week}`, descricao: "Venda" });
    await shops.call(caio, "POST", "/fechamento-caixa/sangria", { valor: 300, caixaId, motivo: "Cofre" });
    // Two deposits of 300 and one withdrawal of 600 bring the safe to zero every second week, so
    // wasEmpty finds such a moment whenever it looks four weeks back.
    if (id === "emptied" && week % 2) {
      const out = { amount: -600_00, source: "TRANSFERENCIA", sourceId: `${week}`, key: `out${week}` } as const;
      postMovement(boss, { ...out, account: caixaId, descricao: "Depósito" });
    }
    vi.setSystemTime(start + 7 * (week + 1) * 86_400_000);
    const now = new Date().toISOString();
    await tellWeek(boss);
    const words = inboxOf(boss, boss.user.id!).filter(({ createdAt = "" }) => createdAt >= now);
    const line = words.flatMap(({ body = "" }) => body.replaceAll("\u00a0", " ").match(/^Cofre: .*$/m) ?? [])[0];
    if (line) weeks.push(week);
    last = line ?? last;
  }
  vi.useRealTimers();
  expect(weeks).toEqual(asked);
  // All 18 deposits make the balance, 18 × 300 = 5.400, but only the 13 of weeks 5 to 17 fall into
  // the time for which names are given: 13 × 300 = 3.900.
  if (asked.length) expect(last).toBe("Cofre: conte o dinheiro, que deve ser R$ 5.400,00 (levaram: Caio R$ 3.900,00)");
});

it("a bank account whose statement nobody reads is asked about, where others have theirs", async () => {
  const boss = shops.as("change.admin");
  const office = shops.as("caio.change");
  const [bank, savings] = ["Banco", "Poupança"].map(
    (nome) => boss.records(CaixaSchema).create({ nome, tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!,
  );
  const start = Date.now() + 200 * 86_400_000;
  const words: string[] = [];
  for (let week = 0; week < 7; week++) {
    vi.useFakeTimers({ toFake: ["Date"], now: start + 7 * week * 86_400_000 });
    const extratoLancamento = { caixaId: bank, valor: -800, descricao: "PIX ENVIADO", data: new Date().toISOString() };
    // This line makes Banco a read account. Without any line the set of read accounts would be
    // empty, and safesOf would leave out every bank account.
    await shops.call(boss, "POST", "/conciliacao", { extratoLancamento });
    const items = [{ tipoPagamento: "PIX", amount: 800_00 }];
    transferMoney(office, { from: bank!, to: savings!, items, source: "TRANSFERENCIA", sourceId: `${week}` });
    await tellWeek(boss);
    const { body = "" } = inboxOf(boss, boss.user.id!).at(-1) ?? {};
    words.push(...(body.replaceAll("\u00a0", " ").match(/^(Banco|Poupança): .*$/gm) ?? []));
  }
  vi.useRealTimers();
  // Week 5 is the first to ask: on day 35 the transfer of day 0 is older than 28 days, and 6 × 800
  // have come. The last message may be an old one in a week that brings none, so repeats are
  // dropped.
  expect(words.filter((word, index) => words.indexOf(word) === index)).toEqual([
    "Poupança: confira no banco o saldo, que deve ser R$ 4.800,00 (levaram: Caio R$ 4.800,00)",
  ]);
});

it("nobody has taken out of a safe the change with which he opens his till, though all of a closing is booked there", async () => {
  const boss = shops.as("change.admin");
  const caio = shops.as("caio.change");
  const caixaDestinoId = boss.records(CaixaSchema).create({ nome: "Gaveta da dona", tipoMoeda: "BRL" }).id!;
  const start = Date.now() + 400 * 86_400_000;
  const till = (by: typeof caio, path: string, body: object) =>
    shops.call<{ fechamentoCaixa: { id: string } }>(by, "POST", `/fechamento-caixa/${path}`, body);
  for (let week = 0; week < 7; week++) {
    vi.useFakeTimers({ toFake: ["Date"], now: start + 7 * week * 86_400_000 });
    await till(caio, "abertura", { valor: 100 });
    postMovement(caio, { amount: 500_00, source: "PEDIDO", sourceId: `o${week}`, key: `o${week}`, descricao: "Venda" });
    vi.setSystemTime(Date.now() + 3_600_000);
    const { id } = (await till(caio, "rapido", { dinheiro: 600, deAntes: 0 })).fechamentoCaixa;
    await till(boss, "aceita", { id, realizarSangria: true, caixaDestinoId });
    vi.setSystemTime(Date.now() + 3_600_000);
    await tellWeek(boss);
  }
  vi.useRealTimers();
  const words = inboxOf(boss, boss.user.id!).map(({ body = "" }) => body);
  // What the boss books is not held against staff, and Caio's openings are left out as change, so
  // no movement remains to ask about.
  expect(words.filter((body) => body.includes("Gaveta da dona"))).toEqual([]);
});
