/** Whoever decides on closings reads where cash is missing, also where the sum of all that was counted is right. */
import "../../core/zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { FechamentoCaixaSchema } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { isGain } from "../../../src/modules/cash/shared/movementSources.ts";
import { closingNotes, shortageOf } from "../../../src/modules/cash/shared/closings.ts";
import { inboxOf } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import { outcome } from "../../core/testCompanies.ts";
import { bookPayment, makeTitles } from "../titles/shared/titles.ts";
import { balanceOf } from "./shared/balances.ts";
import { postMovement, reverseMovement, staysOutside } from "./shared/movements.ts";
import { currentTurn, totalsOf, turns } from "./shared/turns.ts";
import "./statement.rules.ts";
import { ago, testBank } from "./testBank.ts";
import { lines, movementsOfLine } from "./shared/statementLines.ts";
import { makeShops, type Shop } from "./testShop.ts";

const { makeShop, call, close } = makeShops();
afterAll(close);

const plain = (text = "") => text.replaceAll(/\s/g, " ");
const titles = ({ people: { ana } }: Shop) => inboxOf(ana, ana.user.id!).map(({ title }) => plain(title));

it("cash that the next opening did not find", async () => {
  const shop = makeShop("nextday");
  shop.sell("lia", 249);
  const first = await shop.count("lia", 249);
  expect(closingNotes(await shop.closing(first.id))).toEqual([]);
  await shop.open("lia", 40);
  expect(closingNotes(await shop.closing(first.id)).map(plain)).toEqual([
    expect.stringMatching(/^R\$ 209,00 deste fechamento saíram da gaveta/),
  ]);
});

it.each([
  ["the opening has found it", "opening", true, [142]],
  ["the opening has found what nobody had called a loss", "opening", false, [142]],
  ["it was entered as change", "supply", true, [142]],
  ["it was entered as change, for what nobody had called a loss", "supply", false, [142]],
  ["of three days", "supply", true, [142, 0, 218]],
  ["less the fuel that he has paid", "opening", true, [142], 30],
])(
  "none of what a technician was paid at customers' homes, and hands in later: %s",
  async (_, way, lancaFalta, days, spent = 0) => {
    const shop = makeShop(`road${way}${lancaFalta}${days.length}${spent}`);
    const count = async (opening: number, dinheiro: number, paid = 0, handed = 0) => {
      await shop.open("lia", opening);
      if (paid) shop.sell("rui", paid);
      if (handed)
        await call(shop.people.lia, "POST", "/fechamento-caixa/suprimento", { valor: handed, motivo: "Do Rui" });
      const closing = await shop.count("lia", dinheiro);
      await shop.accept(closing, "stays", { lancaFalta });
      return closing;
    };
    const first = await count(100, 100, days[0]);
    for (const paid of days.slice(1)) await count(100, 100, paid);
    const all = days.reduce((total, one) => total + one, -spent);
    await (way === "opening" ? count(100 + all, 100 + all) : count(100, 100 + all, 0, all));
    const corrected = shop.people.ana.records(MovimentoCaixaSchema).sum("valor", { match: { source: "ACERTO" } });
    expect(corrected + spent).toBe(0);
    expect([shop.inSales(), shop.inSales("OUTROS")]).toEqual([100 + all, 0]);
    expect(closingNotes(await shop.closing(first.id)).map(plain)).toContainEqual(
      expect.stringMatching("entregues até o fechamento"),
    );
  },
);

it.each([
  ["all her cash", 220, "first", "stays"],
  ["all her cash, though it was booked to the safe", 220, "first", "safe"],
  ["all but her change", 120, "first", undefined],
  ["all her cash, and she closes last", 220, "last", undefined],
  ["all her cash, and she closes after his closing was accepted", 220, "last", "stays"],
  ["all her cash, and she closes after his closing went to the safe", 220, "last", "safe"],
] as const)(
  "none of what a colleague has counted and handed over, and is counted again: %s",
  async (_, handed, when, to) => {
    vi.useFakeTimers({ now: Date.now() - 10 * 3_600_000, toFake: ["Date"] });
    const shop = makeShop(`handed${handed}${when}${to}`, true);
    await shop.open("rui", 300);
    await shop.open("lia", 100);
    vi.useRealTimers();
    shop.sell("rui", 200);
    shop.sell("lia", 120);
    const counts = [() => shop.count("lia", 220), () => shop.count("rui", 500 + handed)];
    for (const count of when === "last" ? counts.toReversed() : counts) {
      const closing = await count();
      if (to) await shop.accept(closing, to);
    }
    const waiting = shop.people.ana.records(FechamentoCaixaSchema).list({ match: { situacao: "PENDENTE" } });
    expect(waiting.map(({ diferenca }) => diferenca)).toEqual(waiting.map(() => 0));
    for (const closing of waiting) await shop.accept(closing, "stays");
    const drawers = [shop.mustHold("rui"), shop.mustHold("lia")];
    expect([shop.inSales() + shop.inSafe(), shop.found(), drawers]).toEqual([
      720,
      0,
      to === "safe" ? [0, 0] : [500 + handed, 220 - handed],
    ]);
  },
);

it.each([
  ["waits", "counted with his", 250],
  ["accepted", "counted with his", 250],
  ["waits", "as his change", 250],
  ["waits", "as his change", 150],
])(
  "none if a rejected closing is counted again, and a colleague has a part of it: %s, %s, %d",
  async (when, how, again) => {
    const isChange = how === "as his change";
    vi.useFakeTimers({ now: Date.now() - 10 * 3_600_000, toFake: ["Date"] });
    const shop = makeShop(`again${when}${isChange}${again}`, true);
    await shop.open("lia", 100);
    if (!isChange) await shop.open("rui", 100);
    vi.useRealTimers();
    shop.sell("lia", 150);
    const rejected = await shop.count("lia", 250);
    if (isChange) await shop.open("rui", 100);
    shop.sell("rui", 300);
    const his = await shop.count("rui", isChange ? 400 : 650);
    if (when === "accepted") await shop.accept(his, "safe");
    await shop.reject(rejected);
    await shop.accept(await shop.count("lia", again), "safe");
    if (when === "waits") await shop.accept(his, "safe");
    expect([shop.found(), shop.inSales(), shop.inSafe()]).toEqual([0, 0, isChange ? 550 : 650]);
  },
);

it("none of the change that one till gives another, whoever of the two types it first", async () => {
  vi.useFakeTimers({ now: Date.now() - 10 * 3_600_000, toFake: ["Date"] });
  const shop = makeShop("change", true);
  const type = (who: "lia" | "rui", path: string, valor: number) =>
    call(shop.people[who], "POST", `/fechamento-caixa/${path}`, { valor, motivo: "Troco" });
  for (const who of ["lia", "rui"] as const) await shop.open(who, 100);
  await type("lia", "sangria", 50);
  await type("rui", "suprimento", 50);
  await type("lia", "suprimento", 20);
  await type("rui", "sangria", 20);
  await type("rui", "sangria", 5);
  // What leaves in the evening is not what a colleague had got in the morning.
  await type("lia", "suprimento", 30);
  vi.useRealTimers();
  await type("rui", "sangria", 30);
  const notes = [await shop.count("lia", 100), await shop.count("rui", 95)].flatMap(closingNotes).map(plain);
  // It is named as well: the manager may have brought as much to one of them, and the other one has kept his own.
  expect(notes.map((one) => one.match(/R\$ (.*) \(/)?.[1])).toEqual([
    "50,00 saíram da gaveta para o caixa de rui",
    "20,00 saíram da gaveta para o caixa de lia",
    "5,00 saíram da gaveta e da empresa",
    "30,00 saíram da gaveta e da empresa",
  ]);
  const moved = shop.people.ana.records(MovimentoCaixaSchema).list({ match: { source: ["SANGRIA", "SUPRIMENTO"] } });
  const outside = moved.filter((one) => staysOutside(shop.people.ana, one)).map(({ valor = 0 }) => valor);
  expect(outside.toSorted((one, other) => one - other)).toEqual([-30, -5, 30]);
});

it.each(["before the count", "after it", "once it was accepted"])(
  "no customer's cheque that a supplier has got, if his bill is entered as paid %s",
  async (when) => {
    const shop = makeShop(`passed${when.length}`);
    const { ana } = shop.people;
    const pass = () => {
      const bill = { key: "1", descricao: "Madeira", valor: 731, vencimento: startOf(dayOf(new Date())) };
      const [title] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [bill]);
      bookPayment(ana, title!.id!, { id: newId(), valor: 731, tipoPagamento: "CHEQUE", situacao: "LANCADO" });
    };
    shop.sell("lia", 731, "CHEQUE");
    shop.sell("lia", 50);
    if (when === "before the count") pass();
    const closing = await shop.count("lia", 50);
    if (when === "after it") pass();
    await shop.accept(closing, "stays", { lancaFalta: true });
    if (when === "once it was accepted") pass();
    const corrected = ana.records(MovimentoCaixaSchema).sum("valor", { match: { source: "ACERTO" } });
    expect([corrected, shop.inSales("CHEQUE"), shop.inSales()]).toEqual([0, 0, 50]);
    // Of two, one was counted days ago, and lies elsewhere: the next count lacks nothing.
    shop.sell("lia", 731, "CHEQUE");
    shop.sell("lia", 20);
    pass();
    pass();
    const open = turns(ana).list({ match: { aberto: true } });
    expect(open.map((turn) => totalsOf(ana, turn).get("CHEQUE"))).toEqual([0]);
    expect((await shop.count("lia", 70)).diferenca).toBe(0);
  },
);

it("the loss of a cashier who gets as much new change the next day", async () => {
  const shop = makeShop("newchange");
  shop.sell("lia", 249);
  await shop.accept(await shop.count("lia", 199), "stays", { lancaFalta: true });
  await shop.open("lia", 199);
  await call(shop.people.lia, "POST", "/fechamento-caixa/suprimento", { valor: 50, motivo: "Troco" });
  await shop.accept(await shop.count("lia", 249), "stays", { lancaFalta: true });
  expect(shop.people.ana.records(MovimentoCaixaSchema).sum("valor", { match: { source: "ACERTO" } })).toBe(-50);
});

it("cash that was counted as Pix", async () => {
  const shop = makeShop("otherkind");
  shop.sell("lia", 249);
  const closing = await shop.count("lia", 149, { pix: 100 });
  expect(closing.diferenca).toBe(0);
  expect(closingNotes(closing).map(plain)).toEqual([expect.stringMatching(/^Faltam R\$ 100,00 em dinheiro/)]);
  expect(titles(shop)).toEqual(["Fechamento de caixa nº 1: faltam R$ 100,00 em dinheiro, informados em outra forma"]);
});

it("nothing where the owner has sold on credit while a cashier had the shared till", async () => {
  const shop = makeShop("office");
  shop.sell("ana", 881, "BOLETO");
  shop.sell("lia", 9);
  expect((await shop.count("lia", 9)).diferenca).toBe(0);
  expect(titles(shop)).toEqual([]);
  // Nor do they hide what is missing.
  shop.sell("ana", 881, "BOLETO");
  shop.sell("lia", 60);
  await shop.count("lia", 12, { deAntes: 0 });
  expect(titles(shop)).toEqual(["Fechamento de caixa nº 2: faltam R$ 48,00"]);
});

it("no Pix that the owner has entered at the office while a cashier had the shared till", async () => {
  const shop = makeShop("fees");
  shop.sell("ana", 3130, "PIX");
  shop.sell("ana", 120, "CARTAO DEBITO");
  shop.sell("lia", 9);
  shop.sell("lia", 24, "PIX");
  const closing = await shop.count("lia", 9, { pix: 24 });
  expect([closing.apurado, closing.diferenca, titles(shop)]).toEqual([33, 0, []]);
  await shop.accept(closing, "stays", { lancaFalta: true });
  expect(shop.inSales("PIX")).toBe(3154);
  // Cash that she has typed as Pix is found all the same.
  shop.sell("ana", 70, "PIX");
  const other = await shop.count("lia", 79, { deAntes: 0 });
  await shop.accept(other, "stays", { lancaFalta: true });
  expect(shop.inSales("PIX")).toBe(3154);
});

it("no Pix that went to a colleague's own account, and came back as cash", async () => {
  const shop = makeShop("brought");
  shop.sell("lia", 9);
  const other = shop.sell("lia", 180, "PIX");
  shop.sell("lia", 220, "PIX");
  await call(shop.people.lia, "POST", "/fechamento-caixa/suprimento", { valor: 220, motivo: "Pix do Davi" });
  shop.sell("lia", 30, "CARTAO DEBITO");
  const closing = await shop.count("lia", 229, { pix: 180, cartaoDebito: 35 });
  expect([closing.diferenca, titles(shop)]).toEqual([5, [expect.stringContaining("sobram R$ 5,00")]]);
  await shop.accept(closing, "safe", { lancaFalta: true });
  expect([shop.inSales("PIX"), shop.inSales("DINHEIRO"), shop.inSafe()]).toEqual([180, 0, 229]);
  // So who gets another Pix back later gets it from the bank.
  reverseMovement(shop.people.ana, other.id!, "Venda cancelada", { isCalledOff: true });
  expect(shop.inSales("PIX")).toBe(0);
  // Change from outside hides nothing else.
  shop.sell("lia", 80, "PIX");
  await call(shop.people.lia, "POST", "/fechamento-caixa/suprimento", { valor: 50, motivo: "Troco" });
  expect((await shop.count("lia", 50)).diferenca).toBe(-80);
});

it("none of the owner's Pix either, where she takes back one of the day before, nor other money that she has entered", async () => {
  const shop = makeShop("takenback");
  const fee = shop.sell("ana", 150, "PIX");
  shop.sell("lia", 9);
  await shop.accept(await shop.count("lia", 9), "safe");
  shop.cancel("ana", fee);
  shop.sell("ana", 209, "PIX");
  shop.sell("lia", 20);
  await shop.accept(await shop.count("lia", 20), "safe", { lancaFalta: true });
  expect([titles(shop), shop.inSales("PIX")]).toEqual([[], 209]);
  // Cash was typed as Pix, and the cashier counts the owner's Pix, but not what she has sold on credit.
  shop.sell("lia", 70, "PIX");
  shop.sell("ana", 60, "PIX");
  shop.sell("ana", 80, "BOLETO");
  await shop.accept(await shop.count("lia", 70, { pix: 60 }), "safe", { lancaFalta: true });
  expect([shop.inSales("PIX"), shop.inSafe()]).toEqual([269, 99]);
});

it("no Pix that nobody has looked for, but the cash beside it", async () => {
  const shop = makeShop("unseen");
  for (const cash of [300, 240]) {
    shop.sell("lia", 300);
    shop.sell("lia", 415, "PIX");
    await shop.accept(await shop.count("lia", cash), "safe");
  }
  expect(titles(shop)).toEqual(["Fechamento de caixa nº 2: faltam R$ 60,00"]);
});

it("no change that had stayed, where as much was typed as Pix and the owner has sold on credit", async () => {
  const shop = makeShop("stayed");
  shop.sell("lia", 36);
  await shop.accept(await shop.count("lia", 36), "safe");
  shop.sell("lia", 74);
  shop.sell("lia", 40, "PIX");
  shop.sell("ana", 77, "BOLETO");
  await shop.accept(await shop.count("lia", 114), "safe", { lancaFalta: true });
  expect([titles(shop), shop.inSafe(), shop.inSales("PIX")]).toEqual([[], 150, 0]);
});

it("no Pix that the owner has entered from the bank's file, and the cashier never saw", async () => {
  const shop = makeShop("file");
  const bank = testBank({ call }, shop.people.ana);
  shop.sell("lia", 9);
  bank.books(0, 360, { source: "PEDIDO", tipoPagamento: "PIX", createdAt: undefined });
  await bank.says([0, 360, "PIX RECEBIDO RENATA MOURA"]);
  await bank.matches(await bank.suggests());
  expect((await shop.count("lia", 9)).diferenca).toBe(0);
  expect(titles(shop)).toEqual([]);
  // Nor does that Pix stand for cash of which as much was counted in cards.
  shop.sell("lia", 500);
  bank.books(0, 200, { source: "PEDIDO", tipoPagamento: "PIX", createdAt: undefined });
  await bank.says([0, 200, "PIX RECEBIDO RITA PRADO"]);
  await bank.matches(await bank.suggests());
  await shop.count("lia", 300, { deAntes: 0, cartaoDebito: 200 });
  expect(titles(shop)).toEqual(["Fechamento de caixa nº 2: faltam R$ 200,00 em dinheiro, informados em outra forma"]);
});

it("no Pix that the bank has sent back to a customer, where a count had lacked nearly as much", async () => {
  const shop = makeShop("refund");
  const bank = testBank({ call }, shop.people.ana);
  shop.sell("lia", 220, "PIX");
  shop.sell("lia", 5, "PIX");
  const { id = "" } = bank.books(0, 180, { source: "PEDIDO", tipoPagamento: "PIX", createdAt: undefined });
  await shop.accept(await shop.count("lia", 0, { pix: 5 }), "stays", { lancaFalta: true });
  reverseMovement(shop.people.ana, id, "Venda cancelada", { isCalledOff: true });
  await bank.says([0, 180, "PIX RECEBIDO MARCOS PIRES"], [0, -180, "PIX ENVIADO MARCOS PIRES"]);
  await bank.matches(await bank.suggests());
  expect([shop.inSales("PIX"), balanceOf(shop.people.ana, bank.caixaId)]).toEqual([5, 0]);
});

it("no Pix that a count had forgotten, and the customer has got back since, nor cash that he got back by Pix", async () => {
  const shop = makeShop("bothways");
  const bank = testBank({ call }, shop.people.ana);
  const sell = (account: string | undefined, amount: number, tipoPagamento: string) =>
    postMovement(shop.people.lia, {
      ...{ account, amount: toCents(amount), tipoPagamento, pessoaNome: "Marcos Pires", descricao: "Venda" },
      ...{ source: "PEDIDO", sourceId: newId(), key: newId() },
    });
  const sales = [sell(bank.caixaId, 281, "PIX"), sell(undefined, 21, "DINHEIRO")];
  await shop.accept(await shop.count("lia", 21), "safe", { lancaFalta: true });
  for (const { id } of sales) reverseMovement(shop.people.lia, id!, "Venda cancelada", { isCalledOff: true });
  await bank.says(...[281, -281, -21].map((amount): [number, number, string] => [0, amount, "PIX MARCOS PIRES"]));
  await bank.matches((await bank.suggests()).filter(({ movimentoCaixaId }) => movimentoCaixaId));
  const [left] = await bank.lines("PENDENTE");
  expect([left!.valor, await bank.launches(left!.id, "SIM")]).toEqual([-21, "done"]);
  expect([bank.balance(), shop.inSales(), shop.inSafe()]).toEqual([-21_00, 0, 21]);
  // A Pix that was typed as cash has left no cash there.
  const typed = sell(undefined, 218, "DINHEIRO");
  await shop.accept(await shop.count("lia", 0, { pix: 218 }), "stays");
  reverseMovement(shop.people.lia, typed.id!, "Venda cancelada", { isCalledOff: true });
  await bank.says([0, -218, "PIX MARCOS PIRES"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).not.toContain("ficou no caixa");
});

it("no forgotten Pix beside cash that was typed as Pix, which the bank never shows", async () => {
  const shop = makeShop("besidetyped");
  const bank = testBank({ call }, shop.people.ana);
  for (const amount of [130, 234])
    postMovement(shop.people.lia, {
      ...{ account: bank.caixaId, amount: toCents(amount), tipoPagamento: "PIX", descricao: "Venda" },
      ...{ source: "PEDIDO", sourceId: newId(), key: newId() },
    });
  await bank.says([0, 130, "PIX RECEBIDO ZECA PRADO"]);
  await bank.matches(await bank.suggests());
  await shop.accept(await shop.count("lia", 234), "safe");
  expect([bank.balance(), shop.inSafe()]).toEqual([130_00, 234]);
});

it("no Pix of the day on which she forgot to close, where the bank shows it and not yet those that she has counted", async () => {
  const shop = makeShop("twodays");
  const { ana, lia } = shop.people;
  const bank = testBank({ call }, ana);
  shop.sell("lia", 9);
  const more = { account: bank.caixaId, tipoPagamento: "PIX", source: "PEDIDO", descricao: "Venda" } as const;
  for (const [amount, days] of [
    [27, 2],
    [81, 0],
  ] as const)
    postMovement(lia, {
      ...{ ...more, amount: toCents(amount), sourceId: newId(), key: newId(), turnoId: currentTurn(lia)!.id },
      ...(days && { createdAt: `${ago(days)}T15:00:00-03:00` }),
    });
  await bank.says([2, 27, "PIX RECEBIDO DIEGO SOUTO"]);
  await bank.matches(await bank.suggests());
  const closing = await shop.count("lia", 4, { pix: 81 });
  expect(shortageOf(await shop.closing(closing.id))).toBe(5);
  await shop.accept(closing, "stays", { lancaFalta: true });
  expect(bank.balance()).toBe(108_00);
});

it.each(["waits", "accepted"])(
  "cash for goods that were brought back before the count, if their return is finished after it, which %s",
  async (state) => {
    const shop = makeShop(`cheese${state}`, true);
    const { ana } = shop.people;
    const { id: sourceId = "" } = ana.records(DevolucaoSchema).create({ vendaId: "cheese" });
    const finish = () => postMovement(ana, { ...back, sourceId, key: sourceId });
    const back = { amount: -20_00, source: "DEVOLUCAO", descricao: "Devolução", tipoPagamento: "DINHEIRO" } as const;
    shop.sell("lia", 100);
    const closing = await shop.count("lia", 80);
    if (state === "accepted") await shop.accept(closing, "stays", { lancaFalta: true });
    finish();
    if (state === "waits") await shop.accept(await shop.closing(closing.id), "stays", { lancaFalta: true });
    expect([shop.inSales(), shop.mustHold("lia"), shop.found()]).toEqual([80, 80, 0]);
    // Who brings something only now gets his money now.
    const late = ana.records(DevolucaoSchema).create({ vendaId: "bread" });
    postMovement(ana, { ...back, sourceId: late.id!, key: late.id! });
    expect([shop.inSales(), shop.found()]).toEqual([60, 0]);
  },
);

it("cash that an accepted closing had left in the drawer", async () => {
  const shop = makeShop("opening");
  shop.sell("lia", 249);
  await shop.accept(await shop.count("lia", 249), "stays");
  await shop.open("rui", 0);
  shop.sell("lia", 50);
  await shop.count("lia", 50);
  expect(titles(shop)).toEqual(["Fechamento de caixa nº 2: faltavam R$ 249,00 na abertura"]);
  // Whoever counts it in the evening need not have had it in the morning.
  const { ana } = shop.people;
  expect(inboxOf(ana, ana.user.id!).at(-1)!.body).toContain("Quem abriu o caixa foi rui.");
});

it("cash that left the drawer, for whoever was to get it", async () => {
  const { sell, people, safe, count } = makeShop("withdrawals");
  sell("lia", 249);
  for (const caixaId of [safe, ""])
    await call(people.lia, "POST", "/fechamento-caixa/sangria", { valor: 100, caixaId, motivo: "Depósito" });
  expect(closingNotes(await count("lia", 49)).map(plain)).toEqual([
    expect.stringMatching(/^\d\d:\d\d: R\$ 100,00 saíram da gaveta para Cofre \(Sangria de caixa: Depósito\)/),
    expect.stringMatching(/^\d\d:\d\d: R\$ 100,00 saíram da gaveta e da empresa/),
  ]);
});

it("too much cash, of which just so much was paid with the safe's", async () => {
  const shop = makeShop("market");
  shop.sell("lia", 249);
  await shop.pay("lia", 86.4);
  await shop.count("lia", 249);
  const { ana } = shop.people;
  expect(inboxOf(ana, ana.user.id!).map(({ body }) => body)).toEqual([expect.stringContaining("É o valor de")]);
});

it("what only the bank can know, such as transfers, and the shop's own vouchers", async () => {
  const shop = makeShop("transfers");
  shop.sell("lia", 689, "TRANSFERENCIA BANCARIA");
  shop.sell("lia", 100, "VALE PRESENTE");
  // Its slip was counted.
  shop.sell("lia", 306.25, "CREDIARIO");
  expect(closingNotes(await shop.count("lia", 0)).map(plain)).toEqual([
    "R$ 689,00 em Transferência bancária, que ninguém contou. Confira no extrato.",
    "R$ 100,00 em Vale-presente, que ninguém contou. Confira os vales.",
  ]);
});

it("cash in other currencies, which no count compares", async () => {
  const { people, count } = makeShop("border", true);
  const { id = "" } = people.ana.records(CaixaSchema).create({ nome: "Dólares", tipoMoeda: "USD" });
  const sale = { amount: 12527, source: "PEDIDO", sourceId: "sale", key: "sale", tipoPagamento: "DINHEIRO" } as const;
  postMovement(people.lia, { ...sale, account: id, descricao: "Venda" });
  expect(closingNotes(await count("lia", 0)).map(plain)).toEqual([
    "$ 125,27 em dinheiro estão em Dólares, fora desta contagem. Confira as notas.",
  ]);
});

it("cash that somebody else says he has put into a shared drawer, or had counted there", async () => {
  const shop = makeShop("others");
  const said = () => plain(inboxOf(shop.people.ana, shop.people.ana.user.id!).at(-1)!.body);
  shop.sell("lia", 50);
  shop.sell("rui", 689);
  await call(shop.people.rui, "POST", "/fechamento-caixa/suprimento", { valor: 100, caixaId: shop.safe });
  const closing = await shop.count("lia", 50);
  expect(closingNotes(closing).map(plain)).toEqual(["rui recebeu R$ 789,00 em dinheiro para esta gaveta."]);
  expect(said()).toContain("rui recebeu R$ 789,00 em dinheiro.");
  await shop.accept(closing, "safe");
  shop.sell("rui", 100);
  await shop.accept(await shop.count("rui", 100), "stays");
  shop.sell("lia", 10);
  await shop.count("lia", 10);
  expect(said()).toContain("Quem contou a gaveta antes foi rui.");
});

it("nobody who has opened the till with what lay in the drawer and beside it", async () => {
  const shop = makeShop("laythere");
  shop.sell("lia", 100);
  await shop.accept(await shop.count("lia", 100), "stays");
  await shop.open("rui", 30);
  await shop.accept(await shop.count("rui", 30), "stays");
  shop.sell("lia", 10);
  await shop.open("rui", 100);
  const closing = await shop.count("lia", 110);
  expect([closing.diferenca, closing.entradasDeOutros ?? []]).toEqual([0, []]);
});

it("nobody who has only counted the drawer that a colleague left open, with change from before", async () => {
  const shop = makeShop("leftopen", true);
  shop.sell("lia", 50);
  await shop.accept(await shop.count("lia", 50), "stays");
  shop.sell("lia", 40);
  const { id: turnoId } = currentTurn(shop.people.lia)!;
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 86_400_000 });
  const closing = await shop.count("ana", 70, { turnoId });
  vi.useRealTimers();
  expect([closing.diferenca, closing.entradasDeOutros ?? []]).toEqual([-20, []]);
});

it("cash that somebody has paid from one of two drawers, which the first count took for its own", async () => {
  const { people, sell, pay, count } = makeShop("somewhere", true);
  sell("lia", 200);
  sell("rui", 300);
  await pay("ana", 60);
  expect(closingNotes(await count("lia", 140)).map(plain)).toEqual([
    "ana pagou R$ 60,00 com dinheiro de alguma gaveta, e nesta faltava tanto. Confirme de qual foi: Verduras.",
  ]);
  await count("rui", 240);
  expect(plain(inboxOf(people.ana, people.ana.user.id!).at(-1)!.body)).toContain(
    "ana pagou R$ 60,00 de alguma gaveta, e contaram na de lia",
  );
});

it.each(["before", "after"])(
  "Pix that was forgotten in the count, if the bank shows it %s the acceptance",
  async (when) => {
    const shop = makeShop(`pix${when}`);
    const { ana, lia } = shop.people;
    const bank = testBank({ call }, ana);
    const tipoPagamento = "PIX";
    for (const key of ["ines", "rita", "never"])
      postMovement(lia, {
        account: bank.caixaId,
        amount: 45_00,
        source: "PEDIDO",
        sourceId: key,
        key,
        descricao: key,
        tipoPagamento,
        competence: new Date(Date.now() - 40 * 86_400_000).toISOString(),
      });
    const closing = await shop.count("lia", 0, { pix: 45 });
    const bankSays = async () => {
      await bank.says([0, 45, "PIX RECEBIDO INES"], [0, 45, "PIX RECEBIDO RITA"]);
      await bank.matches(await bank.suggests());
      expect(await bank.lines("CONCILIADO")).toHaveLength(2);
    };
    if (when === "before") await bankSays();
    // Whoever accepts it is asked only about what the bank doesn't show.
    expect(shortageOf(await shop.closing(closing.id))).toBe(when === "before" ? 45 : 90);
    await shop.accept(closing, "stays", { lancaFalta: true });
    if (when === "after") await bankSays();
    expect(balanceOf(ana, bank.caixaId)).toBe(90_00);
    const { explicacoes } = await shop.closing(closing.id);
    expect(explicacoes).toMatchObject([{ modalidade: tipoPagamento, valor: -45 }]);
    // The loss and what takes it back stand in one month, though the sale was in another.
    const corrected = ana.records(MovimentoCaixaSchema).list({ match: { source: "ACERTO", sourceId: closing.id } });
    expect(new Set(corrected.map(({ competence, createdAt }) => dayOf((competence || createdAt)!))).size).toBe(1);
    // Only the third Pix waits for a line. What the count has corrected is nobody's money.
    await bank.says([0, 45, "PIX RECEBIDO BIA"], [0, 45, "PIX RECEBIDO NEI"], [0, -45, "PIX ENVIADO ATACADO"]);
    await bank.matches(await bank.suggests());
    expect(await bank.lines("PENDENTE")).toHaveLength(2);
  },
);

it.each([
  ["the next day", "lia", 1],
  ["by a colleague, from what was written on paper while the line was down", "rui", 3],
] as const)(
  "the cash of a sale that is entered after the month's last count is income once, in that month: %s",
  async (_, who, days) => {
    const shop = makeShop(`forgotten${who}`, true);
    shop.sell("lia", 249);
    await shop.accept(await shop.count("lia", 297), "safe");
    shop.sell(who, 48);
    vi.useFakeTimers({ now: Date.now() + days * 86_400_000, toFake: ["Date"] });
    await shop.accept(await shop.count(who, 0), "safe", { lancaFalta: true });
    vi.useRealTimers();
    const booked = shop.people.ana.records(MovimentoCaixaSchema).list({ match: { source: "ACERTO", valor: -48 } });
    const [takenBack] = booked.filter(({ descricao }) => descricao?.startsWith("Dinheiro "));
    expect(dayOf(takenBack!.competence!)).toBe("2027-03-31");
  },
);

const unfinished = { tipo: "ped", situacao: "PENDENTE", deviceInfo: { appType: "APP_TYPE_PDV" } } as const;
it.each([
  ["before the closing is accepted", false],
  ["after it", true],
])(
  "the cash of a sale that was left unfinished at the till, and is finished %s, lies in one place",
  async (name, isLate) => {
    const shop = makeShop(`unfinished${isLate}`);
    await shop.open("lia", 150);
    const { id } = shop.people.lia.records(PedidoSchema).create(unfinished);
    const closing = await shop.count("lia", 169.9);
    expect(closing.diferenca).toBe(19.9);
    const accept = () => shop.accept(closing, "safe");
    if (isLate) await accept();
    shop.sell("lia", 19.9, "DINHEIRO", id);
    await shop.open("lia", isLate ? 0 : 150);
    if (!isLate) await accept();
    expect([shop.inSafe(), shop.inSales(), shop.found()], name).toEqual(isLate ? [169.9, 0, 0] : [19.9, 150, 0]);
  },
);

it("the cash of two sales that were left unfinished lies in one place", async () => {
  const shop = makeShop("unfinished2");
  const sales = shop.people.lia.records(PedidoSchema);
  await shop.open("lia", 150);
  const begun = [19.9, 30].map((valorTotal) => sales.create({ ...unfinished, valorTotal }));
  await shop.accept(await shop.count("lia", 199.9), "safe");
  for (const sale of begun) {
    sales.update(sale.id!, { ...sale, situacao: "FECHADO" });
    shop.sell("lia", sale.valorTotal!, "DINHEIRO", sale.id);
  }
  expect([shop.inSafe(), shop.inSales(), shop.found()]).toEqual([199.9, 0, 0]);
  // The day's first sale begins before the till, which opens with the first payment.
  const first = sales.create(unfinished);
  shop.sell("lia", 50);
  await shop.accept(await shop.count("lia", 62.5), "safe");
  shop.sell("lia", 12.5, "DINHEIRO", first.id);
  expect([shop.inSafe(), shop.inSales(), shop.found()]).toEqual([262.4, 0, 0]);
  // What was ordered at the office is paid when it is fetched.
  await shop.open("lia", 0);
  const order = sales.create({ ...unfinished, deviceInfo: undefined });
  await shop.accept(await shop.count("lia", 80), "safe");
  shop.sell("lia", 80, "DINHEIRO", order.id);
  expect((await shop.count("lia", 80)).diferenca).toBe(0);
});

it.each([
  ["alone", 0],
  ["with other money", 50],
])("nothing at the bank either, when a Pix typed as cash is corrected after its line was read: %s", async (_, more) => {
  const { people, sell, cancel, count, accept, inSales } = makeShop(`corrected${more}`);
  const bank = testBank({ call }, people.ana);
  const sold = sell("ana", 110, "DINHEIRO", "7");
  await accept(await count("ana", 0, { pix: 110 }), "safe");
  await bank.says([0, 110, "PIX RECEBIDO IVAN TORRES"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  const others = more ? [bank.books(0, more).id!] : [];
  const [told] = await bank.lines("CONCILIADO");
  const movimentoCaixaIds = [...others, told!.movimentoCaixaId!];
  lines(people.ana).update(told!.id!, { ...told, movimentoCaixaId: movimentoCaixaIds[0], movimentoCaixaIds });
  cancel("ana", sold);
  const pix = { source: "PEDIDO", sourceId: "7", tipoPagamento: "PIX", createdAt: undefined } as const;
  const { id } = bank.books(0, 110, pix);
  expect([bank.balance(), inSales("PIX"), inSales()]).toEqual([110_00 + more * 100, 0, 0]);
  expect((await bank.lines("CONCILIADO")).map(movementsOfLine)).toEqual([[...others, id]]);
});

it.each([
  ["before the count", false, [/só uma vez/, /duas vezes/]],
  ["after a count that lacks them", true, [/só uma vez/]],
])("nor are debts paid twice whose Pix was typed as cash: read %s", async (_, isCounted, asked) => {
  const { people, sell, count, accept, found } = makeShop(`onlyonce${isCounted}`);
  const { ana } = people;
  const bank = testBank({ call }, ana);
  const [pessoaId, pessoaNome] = [ana.records(PersonSchema).create({ name: "Rita Marola" }).id!, "Rita Marola"];
  sell("ana", 100);
  for (const valor of [22.13, 18.37]) {
    const line = { key: "1", descricao: "Fiado", valor, vencimento: startOf(ago(5)), pessoaId, pessoaNome };
    const [debt] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [line]);
    bookPayment(ana, debt!.id!, { id: newId(), situacao: "EFETIVADO", valor, tipoPagamento: "DINHEIRO" });
  }
  const first = isCounted && (await count("ana", 100));
  await bank.says([0, 40.5, "PIX RECEBIDO RITA MAROLA"]);
  const [line] = await bank.lines("PENDENTE");
  const questions = (await bank.launches(line!.id)).split("\n");
  expect(questions).toEqual(asked.map((words) => expect.stringMatching(words)));
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  await accept(first || (await count("ana", 100)), "safe");
  expect([bank.balance(), found(), ana.records(CartaCreditoSchema).list()]).toEqual([40_50, 0, []]);
});

it("nobody's income in what the office writes down of the tills' cash that came into the safe", async () => {
  const { people, sell, safe, inSafe, count } = makeShop("noon", true);
  const earned = () =>
    sum(
      people.ana
        .records(MovimentoCaixaSchema)
        .list()
        .filter(isGain)
        .map(({ valor }) => valor),
    );
  const write = async (valor: number, more = {}) => {
    const movimentoCaixa = {
      caixa: safe,
      valor,
      operacao: "c",
      tipoPagamento: "DINHEIRO",
      descricao: "Do caixa",
      ...more,
    };
    return (await call<{ movimentoCaixa: { id: string } }>(people.ana, "POST", "/movimento-caixa", { movimentoCaixa }))
      .movimentoCaixa.id;
  };
  sell("lia", 500);
  sell("rui", 400);
  await call(people.lia, "POST", "/fechamento-caixa/sangria", { valor: 300, motivo: "Para a Ana" });
  await call(people.rui, "POST", "/fechamento-caixa/sangria", { valor: 250, motivo: "Cofre", caixaId: safe });
  await call(people.ana, "DELETE", `/movimento-caixa/${await write(300)}`);
  await write(300);
  // The till has told where these went.
  for (const valor of [300, 250]) expect(await outcome(write(valor))).toMatch(/já estão em Cofre/);
  expect([inSafe(), earned()]).toEqual([550, 900]);
  const other = people.ana.records(PlanoContaSchema).create({ codigo: "9", nome: "Papelão", tipo: "C" }).id;
  await write(250, { planoContaId: other });
  expect([(await count("lia", 200)).diferenca, (await count("rui", 150)).diferenca, inSafe()]).toEqual([0, 0, 800]);
});
