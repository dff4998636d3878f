import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { BoletoJson } from "#schema/boleto/boleto_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type { CarteiraJson } from "#schema/carteira/carteira_pb.js";
import type { ConciliarResponseJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { returned, written } from "../billing/bankFiles.ts";
import { chargeLate } from "../contracts/shared/late.ts";
import { createOrder, orders } from "../orders/shared/orders.ts";
import { renewDebts } from "../titles/daily.rules.ts";
import { bookPayment, dateBack, keepTitle, makeTitles, titles } from "../titles/shared/titles.ts";
import { movementsOfLine } from "./shared/statementLines.ts";
import { balanceOf } from "./shared/balances.ts";
import { findMovement, postFee, reverseMovement } from "./shared/movements.ts";
import { groupsFor, type Piece } from "./statement/groups.ts";
import { fullyNamedIn } from "./statement/names.ts";
import { ago, testBank } from "./testBank.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

const makeBank = () => testBank(shop, ana);

it("finds the boletos of a day in one line of the next, and books them no second time", async () => {
  const bank = makeBank();
  for (const amount of [3443.13, 95.26, 1276]) bank.books(2, amount);
  expect(await bank.says([1, 4814.39, "LIQUIDACAO COBRANCA"])).toMatchObject({ conciliados: "0" });
  const [proposal] = await bank.suggests();
  expect([proposal.confianca, proposal.movimentoCaixaIds?.length, proposal.valor]).toEqual([0.87, 3, 4814.39]);
  const [line] = await bank.lines("PENDENTE");
  const { candidatos } = await bank.call<{ candidatos: SugestaoJson[] }>("candidatos", { lancamentoId: line.id });
  expect(candidatos).toHaveLength(1);
  expect(await bank.launches(line.id)).toMatch(/^MESMO_DINHEIRO: R\$.4\.814,39 já estão em .+3 movimentos/);
  expect(await bank.launches(line.id, "SIM")).toBe("done");
  expect([bank.balance(), (await bank.lines("CONCILIADO")).length]).toEqual([4814_39, 1]);
  // One of them is cancelled: the line waits for its reason again.
  reverseMovement(ana, proposal.movimentoCaixaIds![1], "Engano");
  expect(await bank.lines("PENDENTE")).toHaveLength(1);
});

it("leaves a boleto to the line that pays those of a day, and not to the Pix of who has paid it once more", async () => {
  const bank = makeBank();
  for (const pessoaNome of ["Isolda Ibarra", "Bruno Barros"]) bank.books(1, 1058.4, { pessoaNome });
  await bank.says([1, 2116.8, "LIQUIDACAO COBRANCA"], [0, 1058.4, "PIX RECEBIDO ISOLDA IBARRA"]);
  const proposals = await bank.suggests();
  expect(proposals.map(({ valor, movimentoCaixaIds }) => [valor, movimentoCaixaIds?.length])).toEqual([[2116.8, 2]]);
});

it("leaves what a regular has paid to the line of his that pays it with more, and not to a stranger's Pix of the same amount", async () => {
  const bank = makeBank();
  for (const amount of [22, 12]) bank.books(1, amount, { pessoaNome: "Igor Matos", tipoPagamento: "PIX" });
  await bank.says([3, 22, "PIX RECEBIDO BRUNA ALVES"], [1, 34, "PIX RECEBIDO IGOR MATOS"]);
  const proposals = await bank.suggests();
  expect(proposals.map(({ valor, movimentoCaixaIds }) => [valor, movimentoCaixaIds?.length])).toEqual([[34, 2]]);
});

it("money of boletos is there once, whether the statement is read first or the bank's file about them", async () => {
  const bank = makeBank();
  const post = <T>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
  const { carteira } = await post<{ carteira: CarteiraJson }>("/carteiras", {
    carteira: { nome: "Cobrança", banco: "341", agencia: "1", conta: "2", numero: "109", contaCaixaId: bank.caixaId },
  });
  const pessoa = ana.records(PersonSchema).create({ name: "Padaria Sol", cpfCnpj: "52998224725" });
  const due = (valor: number) => ({
    ...{ key: newId(), descricao: "Venda", valor, vencimento: startOf(ago(0)) },
    ...{ pessoaId: pessoa.id, pessoaNome: pessoa.name, pessoaCpfCnpj: pessoa.cpfCnpj },
  });
  const made = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [1201, 317, 455].map(due));
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    ...{ carteiraId: carteira.id, contaIds: made.map(({ id }) => id) },
  });
  await post("/boletos/remessas", { carteiraId: carteira.id });
  await bank.says([0, 1201, "LIQUIDACAO COBRANCA PADARIA SOL"], [0, 772, "LIQUIDACAO COBRANCA"]);
  const [sum, single] = (await bank.lines("PENDENTE")).toSorted((a, b) => a.valor! - b.valor!);
  expect(await bank.launches(single!.id, "SIM")).toBe("done");
  expect(await bank.launches(sum!.id)).toContain("parecem ser de boletos que estão em aberto");
  expect(await bank.launches(sum!.id, "SIM")).toContain("Leia primeiro o retorno");
  const told = boletoList.map(({ id = "", nossoNumero = "", valor }) => ({
    ...{ boletoId: id, nossoNumero, occurrence: "06", day: ago(0), paid: toCents(valor), reason: "" },
  }));
  const conteudo = written(returned("341", told, ago(0)));
  expect(await post("/boletos/retorno", { nome: "x.ret", conteudo })).toMatchObject({ pagos: 3, problemas: [] });
  expect([bank.balance(), ...made.map(({ id }) => titles(ana).get(id!).totalPago)]).toEqual([1973_00, 1201, 317, 455]);
  await bank.matches(await bank.suggests());
  expect(await bank.lines("PENDENTE")).toEqual([]);
  // Who has sent the money himself, and paid the boleto as well, has paid twice.
  const [again] = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [due(88)]);
  const { boletoList: more } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    ...{ carteiraId: carteira.id, contaIds: [again!.id] },
  });
  await bank.says([0, 88, "PIX RECEBIDO PADARIA SOL"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id, "SIM")).toBe("done");
  const second = { ...told[0]!, boletoId: more[0]!.id!, nossoNumero: more[0]!.nossoNumero!, paid: 88_00 };
  const file = written(returned("341", [second], ago(0)));
  expect(await post("/boletos/retorno", { nome: "y.ret", conteudo: file })).toMatchObject({
    problemas: [expect.stringContaining("88,00 pagos a mais")],
  });
  // He gets all of it back, though a part had gone to the fine, and owes nothing again.
  const [fined] = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [due(145)]);
  const { boletoList: late } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    ...{ carteiraId: carteira.id, contaIds: [fined!.id] },
  });
  bookPayment(ana, fined!.id!, { id: newId(), situacao: "EFETIVADO", valor: 140, tipoPagamento: "DINHEIRO" });
  const third = { ...told[0]!, boletoId: late[0]!.id!, nossoNumero: late[0]!.nossoNumero!, paid: 145_00 };
  await post("/boletos/retorno", { nome: "z.ret", conteudo: written(returned("341", [third], ago(0))) });
  await bank.says([0, 145, "LIQUIDACAO COBRANCA"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id, "SIM")).toBe("done");
  await bank.says([0, -145, "PIX ENVIADO PADARIA SOL"]);
  const back = (await bank.lines("PENDENTE")).find(({ valor }) => valor === -145)!;
  expect(await bank.launches(back.id)).toMatch(/140,00 são o saldo da carta .+ Os outros R\$\s5,00 também voltam/);
  expect(await bank.launches(back.id, "SIM")).toBe("done");
  // Paid on the last day of its discount, and credited on the next one.
  const [early] = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [due(2600)]);
  const offered = keepTitle(ana, { ...early!, descontoDiaValor: 100 }, early!);
  await post("/boletos/gerar", { carteiraId: carteira.id, contaIds: [offered.id] });
  await post("/boletos/remessas", { carteiraId: carteira.id });
  keepTitle(ana, { ...offered, descontoDiasAteVencimento: 1 }, offered);
  await bank.says([0, 2500, "LIQUIDACAO COBRANCA"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toContain("parecem ser de boletos");
});

it("finds what several customers have paid in one transfer, among other receipts of the day", async () => {
  const bank = makeBank();
  for (const amount of [800, 180, 950, 95])
    bank.books(0, amount, { tipoPagamento: "PIX", descricao: `Pix de ${amount}` });
  await bank.says([0, 1750, "TED ADMINISTRADORA PREDIO BOM"], [0, 95, "PIX RECEBIDO"]);
  const [line] = (await bank.lines("PENDENTE")).filter(({ valor }) => valor === 1750);
  const { candidatos } = await bank.call<{ candidatos: SugestaoJson[] }>("candidatos", { lancamentoId: line!.id });
  expect(candidatos.map(({ descricao }) => descricao)).toEqual([expect.stringMatching(/800.*950|950.*800/)]);
  expect(await bank.launches(line!.id)).toContain("já estão em");
  await bank.matches(candidatos);
  expect([bank.balance(), (await bank.lines("PENDENTE")).length]).toEqual([2025_00, 0]);
});

it("finds what somebody has paid for her friends too, though others come to the same sum", async () => {
  const bank = makeBank();
  const friends = ["Ana Freitas", "Bete Lacerda", "Carla Nunes", "Iris Campos"];
  const [own] = [62, 33, 40, 102].map((amount, place) => bank.books(0, amount, { pessoaNome: friends[place] }));
  await bank.says([0, 135, "PIX RECEBIDO ANA FREITAS"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toContain("135,00 já estão em");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  const [told] = await bank.lines("CONCILIADO");
  expect([bank.balance(), movementsOfLine(told!).includes(own!.id!)]).toEqual([237_00, true]);
});

it("finds both lines of a transfer of which a part was given back weeks later", async () => {
  const bank = makeBank();
  const [, wrong] = [800, 950].map((amount) => bank.books(20, amount));
  reverseMovement(ana, wrong!.id!, "Não aceito");
  await bank.says([20, 1750, "TED HOTEL"], [0, -950, "PIX ENVIADO HOTEL"]);
  for (const amount of [1750, -950]) {
    const line = (await bank.lines("PENDENTE")).find(({ valor }) => valor === amount)!;
    const { candidatos } = await bank.call<{ candidatos: SugestaoJson[] }>("candidatos", { lancamentoId: line.id });
    expect([amount, candidatos.length, await bank.launches(line.id)]).toEqual([
      amount,
      1,
      expect.stringContaining("já estão em"),
    ]);
    await bank.matches(candidatos);
  }
  expect([bank.balance(), await bank.lines("PENDENTE")]).toEqual([800_00, []]);
});

it("knows one of many condominiums by a name that the bank has shortened", () => {
  const houses = ["Condomínio Edifício Araucária", "Condomínio Edifício Bela Vista", "Araucária Móveis Ltda"];
  const texts = [
    "TED COND EDIF ARAUCARIA",
    "PIX CONDOMINIO EDIFICIO BELA V",
    "TED COND EDIF",
    "PIX ARAUCARIA MOVEIS LT",
  ];
  expect(fullyNamedIn(texts, houses)).toEqual([[houses[0]], [houses[1]], [houses[0], houses[1]], [houses[2]]]);
  const people = ["Helena Dias", "Helena Prates", "Caio da Silva Reis"];
  expect(fullyNamedIn(["PIX TRANSF HELENA D10/03", "PIX TRANSF HELENA", "PIX TRANSF CAIO DA S 10/03"], people)).toEqual(
    [[people[0]], [], [people[2]]],
  );
});

it("one transfer pays several invoices of whom it names, the earliest first, and gives them back when it was another's", async () => {
  const bank = makeBank();
  const pessoa = ana.records(PersonSchema).create({ name: "Mercearia Flor Ltda" });
  const due = (valor: number, days: number) => ({
    ...{ key: newId(), descricao: "Venda", valor, vencimento: startOf(ago(-days)) },
    ...{ pessoaId: pessoa.id, pessoaNome: pessoa.name },
  });
  const lines = [due(960, 30), due(1200, 10), due(600, 20)];
  const made = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, lines);
  const left = () => made.map(({ id }) => titles(ana).get(id!).divida ?? 0);
  await bank.says([0, 2704.8, "TED MERCEARIA FLOR LT"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/Mercearia Flor Ltda tem R\$.2\.760,00 em aberto em 3 contas/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([bank.balance(), left()]).toEqual([2704_80, [55.2, 0, 0]]);
  await bank.drops(line!);
  expect([bank.balance(), left()]).toEqual([0, [960, 1200, 600]]);

  // All of it may belong where a part of it was.
  makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [due(113, 5)]);
  await bank.says([1, 900, "TED MERCEARIA FLOR LT"]);
  const [{ id: lancamentoId }] = await bank.lines("PENDENTE");
  expect([await bank.launches(lancamentoId, "SIM"), left()]).toEqual(["done", [960, 413, 600]]);
  await bank.call("desconciliar", { lancamentoIds: [lancamentoId] });
  const itens = [{ lancamentoId, contaId: made[1]!.id }];
  expect((await bank.call<ConciliarResponseJson>("conciliar", { itens })).erros ?? []).toEqual([]);
  expect([bank.balance(), left()]).toEqual([900_00, [960, 300, 600]]);
});

it.each([
  [100, "."],
  [0, ", sem R$ 2,07 de multa e juros, que deixam de ser cobrados."],
])("money for a month of a contract is received there, and not booked beside it", async (more, rest) => {
  const bank = makeBank();
  const pix = { nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId, disponivelVenda: true };
  // The bank takes a fee for each boleto.
  ana.records(PaymentMethodSchema).create({ ...pix, nome: "Boleto", tipoPagamento: "BOLETO", taxaValorFixo: 3 });
  ana.records(PaymentMethodSchema).create(pix);
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Forja Ltda" }).id, nome: "Forja Ltda" };
  const valor = 100 + more;
  const { id = "" } = createOrder(ana, {
    tipo: "TIPO_CONTRACT",
    pessoa,
    servicos: [{ id: "1", servicoNome: "Manutenção", quantidade: 1, valorUnitario: valor }],
    contract: {
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "YEARLY",
      recurrenceIncrement: 1,
      startDate: startOf(ago(more ? 0 : 3)),
      multaPercentual: 2,
      jurosMesPercentual: 1,
    },
  });
  await bank.says([1, valor, "PIX RECEBIDO FORJA"]);
  const [line] = await bank.lines("PENDENTE");
  const asked = await bank.launches(line.id);
  expect(asked.replaceAll("\u00a0", " ")).toContain(`, de Forja Ltda${rest}`);
  expect(await bank.launches(line.id, "SIM")).toBe("done");
  expect(orders(ana).get(id)).toMatchObject({ situacao: "FECHADO", valorTotalPago: valor });
  expect([bank.balance(), (await bank.lines("CONCILIADO")).length]).toEqual([toCents(valor), 1]);
  const [money] = ana.records(MovimentoCaixaSchema).list({ match: { caixa: bank.caixaId } });
  expect(dayOf(money!.createdAt!)).toBe(ago(1));

  // What he sends once more is his, and no income.
  await bank.says([0, valor, "PIX RECEBIDO FORJA"]);
  const [again] = await bank.lines("PENDENTE");
  expect(await bank.launches(again!.id)).toMatch(/^MESMO_DINHEIRO: Forja Ltda já pagou/);
  expect(await bank.launches(again!.id, "SIM")).toBe("done");
  expect(ana.records(CartaCreditoSchema).first({ match: { "pessoa.id": pessoa.id } })).toMatchObject({ saldo: valor });
  expect([bank.balance(), (await bank.lines("PENDENTE")).length]).toEqual([2 * toCents(valor), 0]);
});

it("money for a month that has just ended pays no coming one", async () => {
  const bank = makeBank();
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Otília Ramos" }).id, nome: "Otília Ramos" };
  const first = createOrder(ana, {
    tipo: "TIPO_CONTRACT",
    pessoa,
    servicos: [{ id: "1", servicoNome: "Internet", quantidade: 1, valorUnitario: 77.7 }],
    contract: {
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      startDate: startOf(ago(25)),
      multaPercentual: 2,
    },
  });
  const { pedido: next } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${first.id}/clone`);
  await chargeLate(ana);
  await bank.says([25, 77.7, "PIX RECEBIDO OTILIA RAMOS"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([first, next].map(({ id }) => orders(ana).get(id!).situacao)).toEqual(["FECHADO", "PENDENTE"]);

  // By habit she pays once more after she has left. A namesake owes that amount.
  await shop.call(ana, "POST", `/pedidos/${next.id}/cancel`, { reason: "Mudou" });
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { key: "1", descricao: "Internet", valor: 77.7, pessoaNome: "Otília Prado", vencimento: startOf(ago(0)) },
  ]);
  await bank.says([0, 77.7, "PIX RECEBIDO OTILIA RAMOS"]);
  expect(await bank.suggests()).toEqual([]);
});

it("money of a customer is for his own contract, and not for the debt of a namesake", async () => {
  const bank = makeBank();
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const [own, namesake] = ["Gisele Abreu", "Gisele Bastos"].map((name) => ana.records(PersonSchema).create({ name }));
  createOrder(ana, {
    tipo: "TIPO_CONTRACT",
    pessoa: { id: own!.id, nome: own!.name },
    servicos: [{ id: "1", servicoNome: "Internet", quantidade: 1, valorUnitario: 89.9 }],
    contract: { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", startDate: startOf(ago(0)) },
  });
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { key: "1", descricao: "Internet", valor: 89.9, pessoaNome: namesake!.name, vencimento: startOf(ago(-10)) },
  ]);
  await bank.says([1, 89.9, "PIX RECEBIDO GISELE ABREU"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toContain("de Gisele Abreu.");

  // Her price has risen, and another namesake owes just what she sends.
  const third = ana.records(PersonSchema).create({ name: "Gisele Costa" });
  createOrder(ana, {
    tipo: "TIPO_CONTRACT",
    pessoa: { id: third.id, nome: third.name },
    servicos: [{ id: "1", servicoNome: "Internet", quantidade: 1, valorUnitario: 84.9 }],
    contract: { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", startDate: startOf(ago(0)) },
  });
  await bank.says([1, 84.9, "PIX RECEBIDO GISELE ABREU"]);
  const less = (await bank.lines("PENDENTE")).find(({ valor }) => valor === 84.9);
  expect(await bank.launches(less!.id)).toMatch(/Gisele Abreu tem R\$.89,90 em aberto/);
});

it.each([
  ["on its day, and is read days later", 8, 8, 0],
  ["a month late, without the fine", 40, 8, 20],
])("a debt whose customer pays %s is found by its price", async (_, dueAgo, paidAgo, left) => {
  const bank = makeBank();
  const [title] = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    {
      key: "1",
      descricao: "Manutenção",
      valor: 1000,
      pessoaNome: "Hospital Santa Clara",
      vencimento: startOf(ago(dueAgo)),
      multaPercentual: 2,
    },
  ]);
  await renewDebts(ana);
  await bank.says([paidAgo, 1000, "TED HOSPITAL SANTA"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line.id)).toMatch(/^MESMO_DINHEIRO: R\$.1\.000,00 estão em aberto na conta nº/);
  expect(await bank.launches(line.id, "SIM")).toBe("done");
  expect(Number(titles(ana).get(title!.id!).divida ?? 0)).toBe(left);
});

it("marks in advance what one person has paid for two debts on the day of the line", async () => {
  const bank = makeBank();
  for (const amount of [447.34, 218.86]) bank.books(1, amount, { pessoaId: "nora", pessoaNome: "Nora" });
  bank.books(1, 50, { pessoaId: "lia", pessoaNome: "Lia" });
  await bank.says([1, 666.2, "BOLETO"]);
  const proposals = await bank.suggests();
  expect(proposals).toMatchObject([{ confianca: 0.9, valor: 666.2 }]);
  expect(await bank.matches(proposals)).toMatchObject({ conciliados: "1", erros: [] });
});

it("what two payments of one customer come to is not the transfer of another one", async () => {
  const bank = makeBank();
  for (const key of ["a", "b"]) bank.books(0, 80, { key, tipoPagamento: "PIX", pessoaNome: "Karen Lopes" });
  const owed = { key: newId(), descricao: "Bar", valor: 59, vencimento: startOf(ago(0)), pessoaNome: "Helena Dias" };
  makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [owed]);
  await bank.says([0, 160, "PIX RECEBIDO HELENA DIAS"]);
  expect(await bank.suggests()).toEqual([]);
  await bank.says([0, 160, "PIX RECEBIDO KAREN L"]);
  expect((await bank.suggests()).map(({ movimentoCaixaIds }) => movimentoCaixaIds!.length)).toEqual([2]);

  // Nor are those of two customers among others of the day.
  for (const name of ["Ivo Teles", "Nara Pinto", "Saulo Reis"]) bank.books(0, 29, { pessoaNome: name });
  await bank.says([0, 58, "PIX RECEBIDO HELENA DIAS"]);
  const less = (await bank.lines("PENDENTE")).find(({ valor }) => valor === 58);
  expect(await bank.launches(less!.id)).toMatch(/^MESMO_DINHEIRO: Helena Dias tem R\$.59,00 em aberto/);
});

it("matches money that came twice and went back once, and none that has no line for each way", async () => {
  const bank = makeBank();
  const [, twice] = [bank.books(2, 14_572), bank.books(2, 14_572)];
  reverseMovement(ana, twice.id!, "Veio duas vezes");
  await bank.says([2, 14_572, "TED A"], [2, 14_572, "TED B"]);
  expect([(await bank.lines("CONCILIADO")).length, await bank.suggests()]).toEqual([1, []]);
  await bank.says([0, -14_572, "TED DEVOLVIDA"]);
  const proposals = await bank.suggests();
  expect(proposals).toHaveLength(2);
  // One without the other stands for nothing.
  const [there] = proposals.filter(({ movimentoCaixaId }) => movimentoCaixaId === twice.id);
  expect((await bank.matches([there])).erros).toMatchObject([{ motivo: "O movimento foi estornado." }]);
  expect(await bank.matches(proposals)).toMatchObject({ conciliados: "2", erros: [] });
  expect([(await bank.lines("CONCILIADO")).length, bank.balance()]).toEqual([3, 14_572_00]);
  await bank.call("desconciliar", { lancamentoIds: [there.lancamentoId] });
  expect(await bank.lines("PENDENTE")).toHaveLength(2);
  await bank.matches(await bank.suggests());
  expect(await bank.lines("CONCILIADO")).toHaveLength(3);
});

it("of two equal payments that went back, each finds its own lines", () => {
  const piece = (id: string, day: number, amount: number, counter: string): Piece => ({
    ...{ ids: [id], day, amount, counter, isBack: amount < 0, fee: 0 },
    ...{ data: "", type: "PIX", person: "rita", origin: id, text: id },
  });
  const pieces = [piece("a", 0, 1, "-a"), piece("b", 1, 1, "-b"), piece("-b", 3, -1, "b"), piece("-a", 7, -1, "a")];
  const lines = [0, 1, 3].map((day) => ({ id: `day ${day}`, day, amount: day < 3 ? 1 : -1, text: "PIX RITA" }));
  const found = groupsFor(lines, pieces).flat();
  expect(found.map(({ lancamentoId, movimentoCaixaId }) => [lancamentoId, movimentoCaixaId]).toSorted()).toEqual([
    ["day 1", "b"],
    ["day 3", "-b"],
  ]);
});

it("what was given back to a customer is not booked again, though the bank has not told yet how it came", async () => {
  const bank = makeBank();
  const paid = bank.books(1, 100, { pessoaNome: "Rita Prado", tipoPagamento: "PIX" });
  reverseMovement(ana, paid.id!, "Cliente desistiu");
  await bank.says([0, -100, "PIX ENVIADO RITA PRADO"]);
  const [back] = await bank.lines("PENDENTE");
  expect(await bank.launches(back!.id)).toMatch(/já estão em /);
  expect(await bank.launches(back!.id, "SIM")).toBe("done");
  await bank.says([1, 100, "PIX RECEBIDO RITA PRADO"]);
  await bank.matches(await bank.suggests());
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, 0]);
});

it("money of a cancelled sale goes back by one line or several, also in another month, and each finds its own", async () => {
  const bank = makeBank();
  const sourceId = newId();
  const sold = [70, 30].map((amount) => bank.books(20, amount, { source: "PEDIDO", sourceId, tipoPagamento: "PIX" }));
  const withFee = bank.books(20, 58.71, { source: "PEDIDO", tipoPagamento: "PIX", turnoId: "" });
  postFee(ana, withFee, 58);
  await bank.says([20, 70, "PIX RITA"], [20, 30, "PIX RITA"], [20, 58.13, "PIX OTTO"]);
  await bank.matches(await bank.suggests());
  expect(await bank.lines("CONCILIADO")).toHaveLength(3);
  for (const { id = "" } of [...sold, withFee]) reverseMovement(ana, id, "Cliente desistiu");
  await bank.says([0, -100, "PIX DEVOLVIDO RITA"], [0, -58.13, "PIX DEVOLVIDO OTTO"]);
  // Whoever reads this month alone is offered the lines of the other one as well.
  const [, back] = (await bank.lines("PENDENTE")).toSorted((a, b) => a.valor! - b.valor!);
  const { candidatos } = await bank.call<{ candidatos: SugestaoJson[] }>("candidatos", { lancamentoId: back!.id });
  expect(candidatos.map(({ juntos }) => juntos?.length)).toEqual([1]);
  expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "5", erros: [] });
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, 0]);
});

it.each([
  [50, "sale"],
  [130, "sale"],
  [30, "fee for its cancellation"],
])("of a payment in whose place %j was entered for the %s, the bank tells the difference", async (amount, what) => {
  const bank = makeBank();
  const sale = { source: "PEDIDO", sourceId: newId(), tipoPagamento: "PIX", pessoaId: "karen" } as const;
  const paid = bank.books(6, 100, sale);
  await bank.says([6, 100, "PIX KAREN LOPES"]);
  reverseMovement(ana, paid.id!, "O preço mudou");
  bank.books(0, amount, what === "sale" ? sale : { ...sale, sourceId: newId() });
  await bank.says([0, amount - 100, "PIX KAREN LOPES"]);
  for (const { id } of await bank.lines("PENDENTE")) {
    expect(await bank.launches(id)).toMatch(/já estão em/);
    const { candidatos } = await bank.call<{ candidatos: SugestaoJson[] }>("candidatos", { lancamentoId: id });
    expect(candidatos.map(({ juntos }) => juntos?.length)).toEqual([1]);
  }
  expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "2", erros: [] });
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, amount * 100]);
});

it("money sent for returned goods counts once, though the return was finished after the bank's file was read", async () => {
  const bank = makeBank();
  await bank.says([28, -148.12, "PIX ENVIADO KAREN LOPES"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toBe("done");
  const own = { tipoPagamento: "PIX", pessoaId: "karen", pessoaNome: "Karen Lopes" };
  bank.books(25, -148.12, { source: "DEVOLUCAO", sourceId: newId(), ...own });
  expect((await bank.says([18, -9, "TARIFA"])).avisos).toEqual([expect.stringMatching(/Karen Lopes.+contam uma vez/)]);
  expect(bank.balance()).toBe(-148_12);
});

it.each(["here", "in another account"])(
  "a deposit that is entered %s after it was launched counts once",
  async (where) => {
    const [bank, till] = [makeBank(), makeBank()];
    const paid = { source: "PEDIDO", tipoPagamento: "PIX", pessoaId: "karen", pessoaNome: "Karen Lopes" } as const;
    await bank.says([28, 500, "PIX RECEBIDO KAREN LOPES"]);
    expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toBe("done");
    (where === "here" ? bank : till).books(25, 500, paid);
    // The bank may tell of it later, as of a second payment.
    expect((await bank.says([24, -9, "TARIFA"])).avisos).toEqual([]);
    expect((await bank.says([18, -9, "TARIFA"])).avisos).toEqual([
      expect.stringMatching(/500,00 de Karen Lopes.+contam uma vez/),
    ]);
    expect([bank.balance() + till.balance(), (await bank.lines("CONCILIADO")).length]).toEqual([500_00, 1]);
  },
);

it("a mother's Pix counts once, though it was launched before her son's payment was entered, whatever his family name", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Ravi Quaresma" });
  const dependents = [{ id: "1", personId: pessoaId, personName: pessoaNome }];
  ana.records(PersonSchema).create({ name: "Zilda Monteverde", dependents });
  await bank.says([28, 162.3, "PIX RECEBIDO ZILDA MONTEVERDE"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toBe("done");
  bank.books(25, 162.3, { source: "PEDIDO", tipoPagamento: "PIX", pessoaId, pessoaNome });
  expect((await bank.says([18, -9, "TARIFA"])).avisos).toEqual([
    expect.stringMatching(/Ravi Quaresma.+contam uma vez/),
  ]);
  expect(bank.balance()).toBe(162_30);
});

it.each(["at the end", "each time"])("money that goes back in parts, and then whole, is told %s", async (when) => {
  const bank = makeBank();
  const sourceId = newId();
  const told: [number, number, string][] = [[0, 180, "PIX RECEBIDO RITA"]];
  const read = async () => {
    await bank.says(...told);
    await bank.matches(await bank.suggests());
  };
  for (const [place, amount] of [180, 130, 80].entries()) {
    const paid = bank.books(0, amount, { sourceId }).id!;
    if (when === "each time") await read();
    reverseMovement(ana, paid, "Engano");
    told.push([0, -[50, 50, 80][place]!, `PIX ENVIADO RITA ${place}`]);
  }
  await read();
  expect([(await bank.lines("PENDENTE")).length, (await bank.lines("CONCILIADO")).length]).toEqual([0, 4]);
});

it.each([true, false])("what is kept of a cancelled deposit is there once, typed by hand: %s", async (isTyped) => {
  const bank = makeBank();
  const deposit = bank.books(60, 89.9, { source: "PEDIDO", tipoPagamento: "PIX", pessoaNome: "Fábio Toledo" });
  reverseMovement(ana, deposit.id!, "Cliente desistiu");
  if (isTyped) bank.books(3, 40);
  await bank.says([60, 89.9, "PIX RECEBIDO FABIO TOLEDO"], [3, -49.9, "PIX ENVIADO FABIO TOLEDO"]);
  for (const { id } of await bank.lines("PENDENTE"))
    expect(await bank.launches(id)).toMatch(/e R\$.49,90 voltaram. Os outros R\$.40,00/);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, 40_00]);
});

it.each([
  ["a part of it", [170], /320,00 de .+ e R\$.170,00 voltaram. Os outros R\$.150,00/],
  ["a part, in two transfers", [90, 80], /320,00 de .+ e R\$.170,00 voltaram. Os outros R\$.150,00/],
  ["all, in two transfers", [171.13, 148.87], /320,00 de .+ voltaram em partes/],
])("of a sale that is cancelled after two instalments goes back %s", async (_, back, question) => {
  const bank = makeBank();
  const pessoaNome = "Quitéria Saldanha";
  const paid = [
    bank.books(65, 120, { source: "PEDIDO", pessoaNome }),
    bank.books(35, 100, { source: "TITULO", pessoaNome }),
    bank.books(5, 100, { source: "TITULO", pessoaNome }),
  ];
  for (const { id } of paid) reverseMovement(ana, id!, "Cliente desistiu");
  const text = "PIX RECEBIDO QUITERIA SALDANHA";
  await bank.says([65, 120, text], [35, 100, text], [5, 100, text]);
  for (const [days, amount] of back.entries()) await bank.says([days, -amount, "PIX ENVIADO QUITERIA SALDANHA"]);
  const open = await bank.lines("PENDENTE");
  for (const { id } of open) expect(await bank.launches(id)).toMatch(question);
  expect(await bank.launches(open[0]!.id, "SIM")).toBe("done");
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, toCents(320 - sum(back))]);
});

it.each([
  ["here", 0],
  ["here", 300],
  ["at the till", 0],
  ["at the till", 300],
])("what goes back of a package that was paid %s counts once, with %d for what was used", async (where, used) => {
  const [bank, till] = [makeBank(), makeBank()];
  const place = where === "here" ? bank : till;
  const paid = { source: "PEDIDO", tipoPagamento: "PIX", pessoaId: "hugo", pessoaNome: "Hugo Melo" } as const;
  const whole = place.books(10, 750, { ...paid, sourceId: newId() });
  await bank.says([10, 750, "PIX RECEBIDO HUGO MELO"]);
  for (const { id } of await bank.lines("PENDENTE")) expect(await bank.launches(id, "SIM")).toBe("done");
  reverseMovement(ana, whole.id!, "Cliente desistiu");
  if (used) place.books(0, used, { ...paid, sourceId: newId() });
  await bank.says([0, used - 750, "PIX ENVIADO HUGO MELO"]);
  const [back] = await bank.lines("PENDENTE");
  expect(await bank.launches(back!.id)).toMatch(/já estão em/);
  expect(await bank.launches(back!.id, "SIM")).toBe("done");
  expect([bank.balance(), till.balance(), (await bank.lines("PENDENTE")).length]).toEqual([used * 100, 0, 0]);
});

it("shares that were paid together from the till are one line of the bank, and no new expense", async () => {
  const [bank, till] = [makeBank(), makeBank()];
  const share = { tipoPagamento: "PIX", pessoaId: "marina", pessoaNome: "Marina Costa" };
  for (const amount of [-300, -300, -36]) till.books(0, amount, share);
  await bank.says([0, -636, "PIX ENVIADO MARINA COSTA"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/R\$.636,00 já estão em/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([bank.balance(), till.balance()]).toEqual([-636_00, 0]);
});

it("what was paid too much by one line goes back by another, and the rest stays where it was", async () => {
  const bank = makeBank();
  const [, surplus] = [83.33, 20].map((amount) => bank.books(20, amount, { pessoaId: "rita" }));
  bank.books(20, 51);
  await bank.says([20, 103.33, "LIQUIDACAO COBRANCA"], [20, 51, "LIQUIDACAO COBRANCA"]);
  await bank.matches(await bank.suggests());
  reverseMovement(ana, surplus!.id!, "Pago a mais");
  await bank.says([0, -20, "PIX ENVIADO RITA"]);
  // She owes as much as she has sent.
  const owed = {
    key: "next",
    descricao: "Curso",
    valor: 103.33,
    vencimento: new Date().toISOString(),
    pessoaId: "rita",
  };
  makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "rita" }, [owed]);
  const [back] = (await bank.lines("PENDENTE")).filter(({ valor = 0 }) => valor < 0);
  expect(await bank.launches(back!.id)).toMatch(/já estão em/);
  expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "2", erros: [] });
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, 134_33]);
});

it.each([[[58.13, -58.71]], [[58.71, -0.58, -58.71]], [[58.71, -0.58, -58.71, 0.58]]])(
  "matches a payment that went back, and owes the fee if the bank has kept it: %j",
  async (amounts) => {
    const bank = makeBank();
    const receipt = bank.books(1, 58.71, { source: "PEDIDO", tipoPagamento: "PIX", turnoId: "" });
    postFee(ana, receipt, 58);
    reverseMovement(ana, receipt.id!, "Cliente desistiu");
    await bank.says(...amounts.map((amount): [number, number, string] => [1, amount, `PIX ${amount}`]));
    const wanted = { conciliados: String(amounts.length), erros: [] };
    expect(await bank.matches(await bank.suggests())).toMatchObject(wanted);
    expect(bank.balance()).toBe(toCents(sum(amounts)));
    const [line] = await bank.lines("CONCILIADO");
    await bank.call("desconciliar", { lancamentoIds: [line.id] });
    await bank.matches(await bank.suggests());
    expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, toCents(sum(amounts))]);
  },
);

it("finds a receipt that arrived without its fee", async () => {
  const bank = makeBank();
  const receipt = bank.books(1, 58.71, { source: "PEDIDO", tipoPagamento: "PIX", turnoId: "" });
  postFee(ana, receipt, 58);
  const fee = findMovement(ana, "TARIFA", receipt.sourceKey!)!;
  bank.books(1, 20);
  await bank.says([1, 58.13, "PIX RECEBIDO"]);
  const proposals = await bank.suggests();
  expect(proposals.map(({ movimentoCaixaIds }) => movimentoCaixaIds)).toEqual([[receipt.id, fee.id]]);
  expect(await bank.matches(proposals)).toMatchObject({ conciliados: "1", erros: [] });
});

it("matches the fees of a day that the bank takes in one line, though their receipts have lines of their own", async () => {
  const bank = makeBank();
  for (const amount of [58.71, 41.29])
    postFee(ana, bank.books(1, amount, { source: "PEDIDO", tipoPagamento: "PIX", turnoId: "" }), 58);
  await bank.says([1, 58.71, "PIX RECEBIDO"], [1, 41.29, "PIX RECEBIDO"], [1, -1.16, "TARIFAS PIX"]);
  expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "1", erros: [] });
  expect([(await bank.lines("PENDENTE")).length, bank.balance()]).toEqual([0, 98_84]);
});

it("ignores a payment that went away and came back, when it is asked to book it", async () => {
  const bank = makeBank();
  bank.books(1, -500);
  await bank.says([1, -500, "PIX FORNECEDOR"], [1, 500, "PIX DEVOLVIDO"], [0, -500, "PIX FORNECEDOR"]);
  const open = await bank.lines("PENDENTE");
  expect(open).toHaveLength(2);
  expect(await bank.launches(open[0].id)).toContain("foram e voltaram");
  expect(await bank.launches(open[0].id, "SIM")).toBe("done");
  expect((await bank.lines("IGNORADO")).map(({ motivo }) => motivo)).toEqual(["Foi e voltou", "Foi e voltou"]);
  expect(bank.balance()).toBe(-500_00);
  // Whoever was wrong about it takes back both.
  await bank.call("desconciliar", { lancamentoIds: [open[0].id] });
  expect(await bank.lines("PENDENTE")).toHaveLength(2);
});

it("matches one receipt with the lines in which it came, all of them or none", async () => {
  const bank = makeBank();
  bank.books(1, 100);
  await bank.says([1, 60, "DEPOSITO"], [1, 40, "DEPOSITO"]);
  const proposals = await bank.suggests();
  expect(proposals.map(({ juntos }) => juntos?.length)).toEqual([1, 1]);
  expect((await bank.matches(proposals.slice(0, 1))).erros).toMatchObject([{ motivo: "O movimento tem outro valor." }]);
  expect(await bank.matches(proposals)).toMatchObject({ conciliados: "2", erros: [] });
  await bank.call("desconciliar", { lancamentoIds: [proposals[0].lancamentoId] });
  expect(await bank.lines("PENDENTE")).toHaveLength(2);
  await bank.matches(await bank.suggests());
});

it("who sends a little less than his notes leaves the boleto alone that he will pay at his bank", async () => {
  const bank = makeBank();
  const post = <T>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
  const wallet = { nome: "Cobrança 2", banco: "341", agencia: "1", conta: "2", numero: "109" };
  const { carteira } = await post<{ carteira: CarteiraJson }>("/carteiras", {
    carteira: { ...wallet, contaCaixaId: bank.caixaId },
  });
  const { id: pessoaId, name: pessoaNome } = ana
    .records(PersonSchema)
    .create({ name: "Mercado Flor da Serra Ltda", cpfCnpj: "52998224725" });
  const debts = [800, 1011.5, 800].map((valor, place) => ({
    ...{ key: newId(), descricao: "Venda", valor, vencimento: startOf(ago(-place)), pessoaId, pessoaNome },
    pessoaCpfCnpj: "52998224725",
  }));
  const made = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, debts);
  await post("/boletos/gerar", { carteiraId: carteira.id, contaIds: [made[1]!.id] });
  await bank.says([0, 1596.5, "TED MERCADO FLOR DA SERRA LTDA"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toContain("fora dos boletos a vencer");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect(made.map(({ id }) => titles(ana).get(id!).divida ?? 0)).toEqual([0, 1011.5, 3.5]);
  // A boleto of the system before this one was paid late.
  const brought = { ...debts[0]!, key: newId(), valor: 600, vencimento: startOf(ago(75)) };
  const [older] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [brought]);
  keepTitle(ana, { ...older!, importadaEm: startOf(ago(60)) }, older!);
  await bank.says([0, 629, "LIQUIDACAO COBRANCA"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toContain("boletos do sistema anterior");
});

it("asks whether a line pays an open debt of this amount before it books new money", async () => {
  const bank = makeBank();
  const [title] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [
    { key: "1", descricao: "Mensalidade", valor: 81.5, vencimento: new Date(`${ago(1)}T12:00:00-03:00`).toISOString() },
  ]);
  await bank.says([1, 81.5, "PIX"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line.id)).toMatch(/81,50 estão em aberto na conta nº \d+: Mensalidade/);
  expect(await bank.launches(line.id, "SIM")).toBe("done");
  expect([titles(ana).get(title.id!).situacao, bank.balance()]).toEqual(["QUITADO", 81_50]);
});

it("takes no boleto that a customer has paid for the equal amount that a card company owes", async () => {
  const bank = makeBank();
  const owed = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Cielo", vencimento: startOf(ago(0)) };
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { ...owed, key: newId(), descricao: "Venda", valor: 44.17 },
  ]);
  await bank.says([0, 44.17, "COBRANCA DE JOANA"]);
  expect(await bank.suggests()).toEqual([]);
  await bank.says([0, 44.17, "CREDITO VENDAS"]);
  const [own] = await bank.suggests();
  expect(await bank.launches(own!.lancamentoId, "SIM")).toBe("done");
});

it("asks whether a card company's line pays the sales of a day, before they count once more", async () => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Cielo", vencimento: startOf(ago(1)) };
  const sales = [950.6, 388].map((valor) => ({ ...card, key: newId(), descricao: "Venda", valor }));
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  await bank.says([1, 1338.6, "CREDITO VENDAS"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/Cielo tem R\$.1\.338,60 em aberto em 2 contas/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([bank.balance(), ...made.map(({ id }) => titles(ana).get(id!).situacao)]).toEqual([
    1338_60,
    "QUITADO",
    "QUITADO",
  ]);
});

it("a card company that keeps more than the register says has still paid the sales", async () => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Stone", vencimento: startOf(ago(1)) };
  const sales = [173.53, 60].map((valor) => ({ ...card, key: newId(), descricao: "Venda", valor }));
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  const left = () => made.map(({ id }) => titles(ana).get(id!).divida ?? 0);
  await bank.says([1, 231.2, "CREDITO CARTAO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(
    /Stone tem R\$.233,53 em aberto.*R\$.2,33 a menos, que ficam como taxa/,
  );
  expect([await bank.launches(line!.id, "SIM"), left(), bank.balance()]).toEqual(["done", [0, 0], 231_20]);
  await bank.drops(line!);
  expect([left(), bank.balance()]).toEqual([[173.53, 60], 0]);

  // The rent of its machine is missing, too.
  await bank.says([0, 150, "CREDITO CARTAO VISA"]);
  const [less] = await bank.lines("PENDENTE");
  expect(await bank.launches(less!.id)).toMatch(/150,00 pagam o que vence primeiro, e o resto continua em aberto/);
  expect([await bank.launches(less!.id, "SIM"), left().reduce((sum, one) => sum + one)]).toEqual(["done", 83.53]);
});

it.each([
  ["rounds its fee otherwise", 97.01, /0,01 a mais, porque a taxa foi menor/, false],
  ["keeps the rent of its machine, and a little more", 16.6, /80,00 que não vieram.*0,40 a menos/, true],
  ["has given money back, and has a lower fee", 88.03, /10,00 que voltaram a clientes.*1,03 a mais/, false],
])("a card company that %s has paid the sale, which is no new income", async (_, valor, question, isRentPaid) => {
  const bank = makeBank();
  const [pessoaNome, vencimento] = [`Cielo ${newId()}`, startOf(ago(1))];
  const owe = (tipo: "rec" | "pag", more: object) =>
    makeTitles(ana, { tipo, origem: tipo === "rec" ? "PEDIDO" : "NFE_ENTRADA", origemId: newId() }, [
      { key: "1", descricao: "Conta", pessoaNome, vencimento, valor: 80, ...more },
    ])[0]!.id!;
  const sale = owe("rec", { tipoPagamento: "CARTAO CREDITO", valor: 97, valorVendido: 100 });
  const rent = owe("pag", {});
  if (valor === 88.03) bank.books(1, -10, { descricao: "Devolução nº 3", tipoPagamento: "CARTAO CREDITO" });
  await bank.says([0, valor, "CREDITO CARTAO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(question);
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", toCents(valor)]);
  expect([sale, rent].map((id) => titles(ana).get(id).situacao === "QUITADO")).toEqual([true, isRentPaid]);
});

it.each([
  ["PIX RECEBIDO LEVA JA ENTREGAS", 190, /R\$.10,00 a menos, que ficam como taxa/, 0],
  ["LEVA JA ENTREGAS REPASSE", 150, /150,00 pagam o que vence primeiro/, 50],
])("%s of %d pays what a delivery app has sold, and is no new income", async (text, valor, question, left) => {
  const bank = makeBank();
  const app = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Leva Já Entregas Ltda", vencimento: startOf(ago(1)) };
  const sales = [120, 80].map((price) => ({ ...app, key: newId(), descricao: "Venda", valor: price }));
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  await bank.says([0, valor, text]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(question);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect(made.reduce((sum, { id }) => sum + Number(titles(ana).get(id!).divida ?? 0), 0)).toBe(left);
});

it.each([
  ["MERCADO PAGO TRANSF", 1],
  ["PIX RECEBIDO MERCADO LIVRE", -7],
  ["REPASSE MERCADO LIVRE", -14],
])(
  "%s pays what a marketplace has sold and owes since %d days, less the fee that nobody has entered",
  async (text, late) => {
    const bank = makeBank();
    const [pessoaNome, vencimento] = ["Mercado Livre", startOf(ago(late))];
    const sales = [191.8, 54.9, 31.9].map((valor) => ({
      ...{ tipoPagamento: "CARTEIRA DIGITAL", descricao: "Venda", key: newId() },
      ...{ pessoaNome, vencimento, valor },
    }));
    const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
    await bank.says([1, 232.61, "RECEBIMENTO DIVERSOS"], [1, 232.6, "CIELO VENDAS"]);
    for (const other of await bank.lines("PENDENTE"))
      expect(await bank.launches(other.id)).not.toContain("ficam como taxa");
    await bank.says([0, 232.62, text]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id)).toMatch(/R\$.45,98 a menos, que ficam como taxa/);
    expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", 465_23]);
    expect(made.map(({ id }) => titles(ana).get(id!).situacao)).toEqual(Array(3).fill("QUITADO"));
  },
);

it("pays what a marketplace's buyers have got by now, less its usual fee, and leaves the rest open in full", async () => {
  const bank = makeBank();
  const owe = (valor: number) => {
    const own = { tipoPagamento: "CARTEIRA DIGITAL", descricao: "Venda", pessoaNome: "Mercado Feliz", key: newId() };
    const sale = { ...own, vencimento: startOf(ago(0)), valor };
    return makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [sale])[0]!;
  };
  const passOn = async (come: number) => {
    await bank.says([0, come, "REPASSE MERCADO FELIZ"]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id, "SIM")).toBe("done");
  };
  // Its first payouts, of one sale each, tell what it keeps.
  for (const [valor, come] of [[50, 42] as const, [60, 50.4] as const]) {
    owe(valor);
    await passOn(come);
  }
  const sales = [90, 30, 45, 127.9].map(owe);
  for (const come of [113.4, 107.44]) await passOn(come);
  const owed = sales.map(({ id }) => titles(ana).get(id!).valorAberto ?? 0);
  expect([owed, bank.balance()]).toEqual([[0, 30, 0, 0], 313_24]);
});

it.each(["PAGTO COPASA SANEAMENTO", "PAGTO DE TITULO"])(
  "%s pays a bill with the interest that is not known here",
  async (text) => {
    const bank = makeBank();
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "NFE_ENTRADA", origemId: newId() }, [
      { key: "1", descricao: "Água", valor: 180, vencimento: startOf(ago(6)), pessoaNome: "Copasa Saneamento" },
    ]);
    await bank.says([0, -183.96, text]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id)).toMatch(/R\$.180,00 a receber pela conta nº.* R\$.3,96 ficam como juros/);
    expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", -183_96]);
    expect(titles(ana).get(bill!.id!)).toMatchObject({ situacao: "QUITADO", pagamentos: [{ valorJuros: 3.96 }] });
  },
);

it.each<[string, [number, number, string][]]>([
  [
    "in lines of their own",
    [
      [1, 101.5, "CIELO DEBITO"],
      [1, 333.7, "CIELO CREDITO"],
    ],
  ],
  ["together, where any money that comes is a credit", [[1, 435.2, "CIELO PAGAMENTOS CREDITO VENDAS"]]],
])("a card company pays debit and credit of a day %s", async (_, lines) => {
  const bank = makeBank();
  const sales = [60, 41.5, 200, 133.7].map((valor, place) => {
    const tipoPagamento = place < 2 ? "CARTAO DEBITO" : "CARTAO CREDITO";
    return { tipoPagamento, pessoaNome: "Cielo", descricao: "Venda", key: newId(), valor, vencimento: startOf(ago(1)) };
  });
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  await bank.says(...lines);
  for (const { id, valor } of await bank.lines("PENDENTE")) {
    expect(await bank.launches(id)).toContain(`${formataDinheiro(valor)} em aberto em ${4 / lines.length} contas.`);
    expect(await bank.launches(id, "SIM")).toBe("done");
  }
  expect(made.map(({ id }) => titles(ana).get(id!).situacao)).toEqual(Array(4).fill("QUITADO"));
});

it.each([
  ["one entered days later", [909.8, 289.7, 59.9], [837.92, 281.69, 59.06], [2, 2, 0], 1196.87, "18,20 a mais"],
  ["those by debit card", [1889.9, 179.8, 89.7], [1740.6, 174.05, 88.44], [2, 2, 2], 1946.38, "56,71 a menos"],
  ["those of a weekend", [1590, 279.6, 89.9], [1464.4, 275.69, 87.02], [4, 4, 3], 1779.4, "47,71 a menos"],
])("a card company pays all sales of a day for a fee that is not known: %s", async (_, sold, owed, due, come, rest) => {
  const bank = makeBank();
  const sales = sold.map((valorVendido, place) => ({
    ...{ tipoPagamento: place < 2 ? "CARTAO CREDITO" : "CARTAO DEBITO", pessoaNome: "Cielo", descricao: "Venda" },
    ...{ key: newId(), valor: owed[place]!, valorVendido, vencimento: startOf(ago(due[place]!)) },
  }));
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  await bank.says([2, come, "CIELO VENDAS"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(new RegExp(`em aberto em 3 contas. Vieram R\\$.${rest}`));
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect(made.map(({ id }) => titles(ana).get(id!).situacao)).toEqual(Array(3).fill("QUITADO"));
});

it.each([100, 98.5])("finds the sales of which a card company has taken a refund, as %d", async (taken) => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO DEBITO", pessoaNome: "Cielo", descricao: "Venda" };
  // Of a weekend; that of the next day comes later.
  const sales = [424.44, 1971.58, 500].map((valor, place) => {
    return { ...card, key: newId(), valor, vencimento: startOf(ago([3, 1, 0][place]!)) };
  });
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  bank.books(3, -100, { descricao: "Devolução nº 1", tipoPagamento: "CARTAO DEBITO" });
  await bank.says([1, 2396.02 - taken, "CIELO DEBITO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(
    /2\.396,02 em aberto em 2 contas. Faltam os R\$.* que voltaram a clientes: Devolução nº 1/,
  );
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([bank.balance(), ...made.map(({ id }) => titles(ana).get(id!).situacao)]).toEqual([
    toCents(2396.02 - taken),
    "QUITADO",
    "QUITADO",
    "PENDENTE",
  ]);
  bookPayment(ana, made[2]!.id!, { caixaId: bank.caixaId, valor: 500 });
});

it("a refund that takes the payouts of several days leaves none of their sales open", async () => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO DEBITO", pessoaNome: "Serrana Cartões", descricao: "Venda" };
  const sales = [137.74, 215.17, 3072.17].map((valor, place) => ({
    ...{ ...card, key: newId(), valor, valorVendido: valor * 1.08, vencimento: startOf(ago([6, 5, 2][place]!)) },
  }));
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  bank.books(8, -1890, { descricao: "Devolução nº 4", tipoPagamento: "CARTAO DEBITO" });
  await bank.says([2, 1741.09, "SERRANA CARTOES"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(
    /3\.425,08 em aberto em 3 contas. Faltam os R\$.1\.890,00 que voltaram/,
  );
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", 1741_09]);
  expect(made.map(({ id }) => titles(ana).get(id!).situacao)).toEqual(Array(3).fill("QUITADO"));
});

it("finds what went back to a card without its fee, which the card company gives back", async () => {
  const bank = makeBank();
  bank.books(3, -500.4, { descricao: "Devolução nº 2", tipoPagamento: "CARTAO DEBITO" });
  await bank.says([1, -492.89, "CIELO CANCELAMENTO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/492,89 que voltaram a clientes: Devolução nº 2/);
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", -492_89]);
});

it.each([
  ["a weekend", [42.45, 69.35, 384.81], 491.69],
  ["one of them", [69.35], 68.66],
])("Pix at a card machine that comes less its fee is booked once: %s", async (_, paid, valor) => {
  const bank = makeBank();
  const pix = { source: "PEDIDO", tipoPagamento: "PIX" } as const;
  const sales = [42.45, 69.35, 384.81, 55].map((price, place) =>
    bank.books([3, 2, 2, 0][place]!, price, { ...pix, descricao: `Pedido nº ${place}` }),
  );
  const before = bank.balance();
  await bank.says([1, valor, "STONE PIX"]);
  const [line] = await bank.lines("PENDENTE");
  const fee = toCents(valor) - paid.reduce((sum, price) => sum + toCents(price), 0);
  expect(await bank.launches(line!.id)).toContain("não vieram, e ficam como tarifa do banco");
  expect([await bank.launches(line!.id, "SIM"), bank.balance() - before]).toEqual(["done", fee]);
  const matched = movementsOfLine((await bank.lines("CONCILIADO"))[0]!);
  expect(sales.filter(({ id }) => matched.includes(id!)).map((one) => one.valor)).toEqual(paid);
});

it("a day's Pix at a card machine are found, though some of two days come to the same money by chance", async () => {
  const bank = makeBank();
  const days = [
    [225, 248.9, 236, 190.5, 195.9, 239.5, 199.9],
    [105.5, 51, 261, 81.9, 114, 275.9, 55.9, 49.9],
  ];
  const pix = { source: "PEDIDO", tipoPagamento: "PIX", descricao: "Pedido" } as const;
  const [own] = days.map((sales, place) => sales.map((price) => bank.books(2 - place, price, pix).id!));
  await bank.says([1, 1520.5, "STONE PIX"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/15,20 não vieram/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect(movementsOfLine((await bank.lines("CONCILIADO"))[0]!)).toEqual(expect.arrayContaining(own!));
});

it("what a gateway passes on less its fees is there already, and so it is where it has given one of them back", async () => {
  const bank = makeBank();
  const integration = { gateway: "PAGARME" };
  const { id } = ana.records(PaymentMethodSchema).create({ nome: "Link", tipoPagamento: "BOLETO", integration });
  const books = (days: number, valor: number) => bank.books(days, valor, { formaPagamentoId: id });
  const [back] = [books(9, 300), books(9, 500)];
  await bank.says([8, 794.02, "PIX RECEBIDO PAGAR.ME PAGAMENTOS"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toMatch(/800,00 já estão.*5,98 não vieram/);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id, "SIM")).toBe("done");
  reverseMovement(ana, back!.id!, "Desistiu", { isRefunded: true, createdAt: `${ago(3)}T12:00:00-03:00` });
  books(3, 800);
  await bank.says([2, 497.01, "PIX RECEBIDO PAGAR.ME PAGAMENTOS"]);
  const [next, other] = await bank.lines("PENDENTE");
  expect([other, await bank.launches(next!.id, "SIM"), bank.balance()]).toEqual([undefined, "done", 1291_03]);
});

it.each([
  ["Financiamento Banco Veloz", 0, "TED RECEBIDA BANCO VELOZ SA", [16900]],
  ["Financiamento", 2, "TED RECEBIDA BV CREDITO SA", [16600, 300]],
])("what %s (%d %%) pays for customers, less its fee, is no new income", async (nome, taxaAdm, text, sold) => {
  const bank = makeBank();
  const method = { nome, taxaAdm, tipoPagamento: "TRANSFERENCIA BANCARIA", lancarContasReceber: true };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(method);
  const sale = { pessoaNome: "Bento Silveira", descricao: "Venda", vencimento: startOf(ago(0)) };
  const made = makeTitles(
    ana,
    { tipo: "rec", origem: "PEDIDO", origemId: newId() },
    sold.map((valor) => ({ ...sale, key: newId(), valor, formaPagamentoPadrao: { formaPagamentoId } })),
  );
  await bank.says([0, 16562, text]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/16\.900,00 faltam.*338,00 não vieram/);
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", 16562_00]);
  expect(new Set(made.map(({ id }) => titles(ana).get(id!).situacao))).toEqual(new Set(["QUITADO"]));
});

it("income of any kind is no part of the card sales that stand under the name of their payment method", async () => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Crédito", vencimento: startOf(ago(0)) };
  const [sale] = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { ...card, key: "1", descricao: "Venda", valor: 5210 },
  ]);
  await bank.says([0, 1187.8, "CREDITO EM CONTA"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toBe("done");
  bookPayment(ana, sale!.id!, { caixaId: bank.caixaId });
});

it("a customer's own transfer pays no card sale of the same amount, which its company pays later", async () => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO DEBITO", pessoaNome: "Rede", descricao: "Venda", vencimento: startOf(ago(0)) };
  const [sale] = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { ...card, key: "1", valor: 131 },
  ]);
  await bank.says([0, 131, "PIX RECEBIDO MARIO QUINTAO"]);
  expect(await bank.suggests()).toEqual([]);
  await bank.says([0, 129.5, "REDE DEBITO"]);
  const { id } = (await bank.lines("PENDENTE")).find(({ valor }) => valor === 129.5)!;
  expect(await bank.launches(id)).toMatch(/131,00 em aberto em 1 conta\. Vieram R\$.1,50 a menos/);
  expect([await bank.launches(id, "SIM"), titles(ana).get(sale!.id!).situacao]).toEqual(["done", "QUITADO"]);
});

it.each([
  ["REDE SERRANA CREDITO", 591.69, 9.01, [300, 0, 0, 700]],
  ["REDE SERRANA ANTECIPACAO", 1440.63, 160.07, [0, 0, 0, 0]],
  ["REDE SERRANA", 295, 5, [0, 212.5, 388.2, 700]],
])(
  "%s of %d pays cards on another day than the register says, and is no new income",
  async (text, valor, kept, left) => {
    const bank = makeBank();
    const card = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Rede Serrana", descricao: "Venda" };
    const sales = [300, 212.5, 388.2, 700].map((price, place) => {
      return { ...card, key: newId(), valor: price, vencimento: startOf(ago([40, -29, -29, -10][place]!)) };
    });
    const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
    made.forEach(({ id }, place) => dateBack(ana, id!, startOf(ago([70, 1, 1, 20][place]!))));
    await bank.says([0, valor, text]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id)).toContain(`${formataDinheiro(kept)} a menos, que ficam como taxa`);
    expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", toCents(valor)]);
    expect(made.map(({ id }) => titles(ana).get(id!).divida ?? 0)).toEqual(left);
    for (const { id } of made) if (titles(ana).get(id!).divida) bookPayment(ana, id!, { caixaId: bank.caixaId });
  },
);

it("a sale in ten instalments that the machine's company pays on the next day is no new income, however much it keeps", async () => {
  const bank = makeBank();
  const card = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Cartão de crédito", descricao: "Venda" };
  const sell = (days: number, valor: number) => {
    const parts = Array.from({ length: 10 }, (_, place) => ({
      ...{ ...card, key: newId(), valor, vencimento: startOf(ago(days - 30 * (place + 1))) },
    }));
    const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, parts);
    for (const { id } of made) dateBack(ana, id!, startOf(ago(days)));
    return made.map(({ id }) => id!);
  };
  const [other, own] = [sell(33, 1200), sell(1, 2000)];
  const dueOf = (ids: readonly string[]) => sum(ids.map((id) => titles(ana).get(id).divida));
  await bank.says([0, 17600, "VENDAS CREDITO STONE"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/20\.000,00 em aberto em 10 contas\. Vieram R\$.2\.400,00 a menos/);
  expect([await bank.launches(line!.id, "SIM"), dueOf(own), dueOf(other)]).toEqual(["done", 0, 12000]);
  for (const id of other) bookPayment(ana, id, { caixaId: bank.caixaId });
});

it("what a card company pays ahead for one sale, or of a part of what is to come, is no new income", async () => {
  const bank = makeBank();
  const made = [600, 500, 900].flatMap((price, sale) => {
    const origemId = `${newId()}-1`;
    const parts = [1, 2].map((month) => ({ key: `${origemId}${month}`, vencimento: startOf(ago(-29 * month)) }));
    const card = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Rede Serrana", descricao: `Venda ${sale}` };
    return makeTitles(
      ana,
      { tipo: "rec", origem: "PEDIDO", origemId },
      parts.map((part) => ({ ...card, ...part, valor: price / 2 })),
    );
  });
  for (const [come, question, left] of [
    [570, /600,00 em aberto em 2 contas\. Vieram R\$.30,00 a menos/, 1400],
    [120, /1\.400,00 em aberto em 4 contas\. R\$.120,00 foram antecipados: pagam o que vence por último/, 1280],
  ] as const) {
    await bank.says([0, come, "REDE SERRANA ANTECIPACAO"]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id)).toMatch(question);
    expect(await bank.launches(line!.id, "SIM")).toBe("done");
    expect(sum(made.map(({ id }) => titles(ana).get(id!).divida ?? 0))).toBe(left);
  }
  for (const { id } of made) if (titles(ana).get(id!).divida) bookPayment(ana, id!, { caixaId: bank.caixaId });
});

it("finds all wages that the bank has paid in one line", async () => {
  const bank = makeBank();
  const staff = Array.from({ length: 18 }, (_, place) => ({ key: String(place), pessoaNome: `Colega ${place}` }));
  const due = { descricao: "Salário", vencimento: startOf(ago(1)), valor: 250, planoContaId: "wages" };
  const made = makeTitles(
    ana,
    { tipo: "pag", origem: "NFE_ENTRADA", origemId: newId() },
    staff.map((one) => ({ ...one, ...due })),
  );
  await bank.says([0, -4500, "SISPAG SALARIOS"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/4\.500,00 faltam em conta nº \d+ \(Colega/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect(new Set(made.map(({ id }) => titles(ana).get(id!).situacao))).toEqual(new Set(["QUITADO"]));
});

it("keeps in the company what the bank invests by itself, with what that earns", async () => {
  const bank = makeBank();
  await bank.says([2, -5000, "APL APLIC AUT MAIS"]);
  const [out] = await bank.lines("PENDENTE");
  expect(await bank.launches(out!.id)).toMatch(/5\.000,00 parecem ir para uma aplicação.*não são despesa/);
  expect(await bank.launches(out!.id, "SIM")).toBe("done");
  const there = ana.records(CaixaSchema).first({ match: { nome: "Aplicações" } })!;
  await bank.says([0, 5012.34, "RES APLIC AUT MAIS"]);
  const [back] = await bank.lines("PENDENTE");
  const before = balanceOf(ana, there.id!);
  expect(await bank.launches(back!.id)).toMatch(/voltar de uma aplicação.*12,34 são o que ela rendeu/);
  expect(await bank.launches(back!.id, "SIM")).toBe("done");
  expect([before, balanceOf(ana, there.id!), bank.balance()]).toEqual([5000_00, 0, 12_34]);
  await bank.drops(back!);
  expect([balanceOf(ana, there.id!), bank.balance()]).toEqual([5000_00, -5000_00]);
});

it("takes no fee of the bank for a seller's commission with interest", async () => {
  const bank = makeBank();
  const [commission] = makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [
    { key: "1", descricao: "Comissão", valor: 34.4, vencimento: startOf(ago(6)), pessoaNome: "Beto Balcão" },
  ]);
  await bank.says([0, -35, "TARIFA PACOTE SERVICOS"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toBe("done");
  titles(ana).remove(commission!.id!);
});

it("takes back what was launched for a line that is ignored, in the month in which it stood", async () => {
  const bank = makeBank();
  await bank.says([40, -7.9, "TARIFA"]);
  const [line] = await bank.lines("PENDENTE");
  await bank.launches(line.id);
  await bank.call("desconciliar", { lancamentoIds: [line.id] });
  await bank.call("ignorar", { lancamentoIds: [line.id], motivo: "De outra conta" });
  const own = ana.records(MovimentoCaixaSchema).list({ match: { source: "EXTRATO", sourceId: line.id } });
  expect([bank.balance(), new Set(own.map(({ competence }) => competence)).size, own.length]).toEqual([0, 1, 2]);
});

it.each([
  ["CREDITO VENDAS", 1392.4, /Vale-refeição tem R\$.1\.392,40 em aberto em 3 contas/],
  ["TED TICKET SERVICOS", 1371.2, /1\.392,40 em aberto em 3 contas. Vieram R\$.21,20 a menos/],
])("%s of %d pays the meal vouchers of several days, and no cards", async (text, valor, question) => {
  const bank = makeBank();
  const owe = (tipoPagamento: string, pessoaNome: string, days: number, price: number) => {
    const line = { key: "1", descricao: "Venda", valor: price, vencimento: startOf(ago(days)) };
    return makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
      { ...line, tipoPagamento, pessoaNome },
    ]);
  };
  const meals = [612.3, 380.1, 400, 500].flatMap((price, place) =>
    owe("VALE REFEICAO", "Vale-refeição", [4, 3, 2, 0][place]!, price),
  );
  const cards = owe("CARTAO CREDITO", "Visa", 5, 900);
  await bank.says([1, valor, text]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(question);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  const left = [...cards, ...meals].map(({ id }) => titles(ana).get(id!).divida ?? 0);
  expect([left, bank.balance()]).toEqual([[900, 0, 0, 0, 500], toCents(valor)]);
});

it.each([
  [411.37, "PAGTO DARF RFB", "DARF INSS 05/2027", [/Receita Federal.+contam uma vez/, /está em aberto/]],
  [318.41, "PAG BOLETO", "Material de limpeza", [/não está no extrato/, /está em aberto/]],
  [127.43, "PAGTO ENERGIA", "Taxa do alvará", []],
])(
  "what a line has paid is known again when its paper is typed later: %d, %j for %j",
  async (amount, text, descricao, told) => {
    const answers = [];
    for (const isPaid of [true, false]) {
      const bank = makeBank();
      const valor = isPaid ? amount : amount * 2;
      await bank.says([28, -valor, text]);
      expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id, "NAO")).toBe("done");
      const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
        { key: "1", pessoaNome: "Receita Federal", descricao, valor, vencimento: startOf(ago(25)) },
      ]);
      const payment = {
        id: newId(),
        situacao: "EFETIVADO",
        tipoPagamento: "PIX",
        caixaId: bank.caixaId,
        valor,
      } as const;
      if (isPaid) bookPayment(ana, bill!.id!, { ...payment, dataHora: startOf(ago(25)) });
      answers.push(...(await bank.says([18, -9, "TARIFA"])).avisos!);
    }
    expect(answers).toEqual(told.map((one) => expect.stringMatching(one)));
  },
);

it("leaves books that add up", () => expect(moneyFaults(ana)).toEqual([]));

it("all of a line pays the sale of which it had paid a part, once that was taken back", async () => {
  const bank = makeBank();
  const pix = { nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId, disponivelVenda: true };
  ana.records(PaymentMethodSchema).create(pix);
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Quitanda Ipê Ltda" });
  const debt = { key: newId(), descricao: "Venda", valor: 201.3, vencimento: startOf(ago(5)), pessoaId, pessoaNome };
  const [title] = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [debt]);
  const work = { id: "1", servicoNome: "Manutenção", quantidade: 1, valorUnitario: 312.7 };
  const { id = "" } = createOrder(ana, { tipo: "ped", pessoa: { id: pessoaId, nome: pessoaNome }, servicos: [work] });
  await bank.says([0, 514, "TED QUITANDA IPE LTDA"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  await bank.call("desconciliar", { lancamentoIds: [line!.id] });
  const { pagamentos: [paid] = [], servicos: [served] = [] } = orders(ana).get(id);
  // Money that the bank has told of lies in no till.
  expect(findMovement(ana, "PEDIDO", paid!.id!)!.turnoId).toBeFalsy();
  await shop.call(ana, "POST", `/pedidos/${id}/payments/${paid!.id}/cancel`, { reason: "Outro valor" });
  const service = { ...served, valorUnitario: 514 };
  await shop.call(ana, "PUT", `/pedidos/${id}/servicos/${served!.id}`, { service });
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([orders(ana).get(id).situacao, titles(ana).get(title!.id!).divida, bank.balance()]).toEqual([
    "FECHADO",
    201.3,
    514_00,
  ]);
});

it("money of who is late pays the instalments that were due first, and not the next ones of the same amount", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Retífica Quirino Ltda" });
  const due = (days: number) => ({
    ...{ key: newId(), descricao: "Venda", valor: 417.3, vencimento: startOf(ago(days)), pessoaId, pessoaNome },
    ...{ multaPercentual: 2, jurosMesPercentual: 1 },
  });
  const made = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: newId() }, [-7, 22, -35, 50].map(due));
  const [next, late, , first] = made.map(({ id }) => id!);
  await bank.says([0, 417.3, "PIX RECEBIDO RETIFICA QUIRINO"]);
  expect(await bank.suggests()).toMatchObject([{ contaId: first }]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  const paid = () => made.map(({ id }) => titles(ana).get(id!).totalPago ?? 0);
  expect(paid()).toEqual([0, 0, 0, 417.3]);
  await bank.says([0, 834.6, "PIX RECEBIDO RETIFICA QUIRINO"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id, "SIM")).toBe("done");
  expect([late, next].map((id) => titles(ana).get(id!).totalPago)).toEqual([417.3, 417.3]);
});

it("a refund that waits is taken off a payout with its fee, rather than one of the sales left open", async () => {
  const bank = makeBank();
  const sales = [37.75, 35.02, 37.75, 52.62].map((valor) => ({
    ...{ tipoPagamento: "CARTEIRA DIGITAL", pessoaNome: "Foguete Refeições", descricao: "Venda", key: newId(), valor },
    ...{ valorVendido: Math.round(valor * 113.6364) / 100, vencimento: startOf(ago(1)) },
  }));
  const made = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  bank.books(3, -42.9, { descricao: "Devolução nº 7", tipoPagamento: "CARTEIRA DIGITAL" });
  await bank.says([1, 125.4, "FOGUETE REFEICOES REPASSE"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/em aberto em 4 contas.*Devolução nº 7/);
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", 125_40]);
  expect(made.map(({ id }) => titles(ana).get(id!).situacao)).toEqual(Array(4).fill("QUITADO"));
});

it("the first month's payout is for sales from before, and pays no instalments of what was sold since", async () => {
  const bank = makeBank();
  const sales = [28, 58, 88, 29, 59].map((days, place) => ({
    ...{ tipoPagamento: "CARTAO CREDITO", pessoaNome: "Marajó Pagamentos", descricao: "Venda", key: newId() },
    ...{ valor: place < 3 ? 93.27 : 33.12, valorVendido: place < 3 ? 96.65 : 34.3, vencimento: startOf(ago(-days)) },
  }));
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, sales);
  await bank.says([0, 386, "MARAJO PAGAMENTOS VENDAS CREDITO"]);
  expect(await bank.launches((await bank.lines("PENDENTE"))[0]!.id)).toBe("done");
});
