/*
 * Runs the import of bills and debts against a whole test company and checks how many titles,
 * people and accounts are left afterwards. Most of the work goes through two helpers: read turns
 * the text of a document into proposed titles and warnings, and bring posts such titles, or the
 * content of a file, to the import. The company and its administrator are made once, before the
 * first test, and nothing is reset in between, so records of one test are still there in the next.
 * Results are therefore looked up by person, description or name instead of by counting
 * everything.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ImportResponseJson } from "#schema/contas/operations_pb.js";
import type { LeDocumentoIaResponseJson } from "#schema/contas/summaries_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";
import { tellBilledTwice } from "./billedTwice.rules.ts";
import { bookPayment, titles } from "./shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // The key is made from the store of the company, so this has to follow the creation of the shop
  // and come before the first document is read.
  const integration = {
    service: "openai",
    authenticationType: "AUTHENTICATION_TYPE_BEARER",
    clientId: playedKey(ana.store, "openai"),
  };
  await shop.call(ana, "POST", "/integrations", { integration });
});
afterAll(() => shop.close());

const all = { importAccount: true, importPerson: true, importChartOfAccounts: true, importCostCenter: true };
/**
 * The later spreads win: a test passes tipo "rec" in more to override "pag", and leaves contas
 * empty when it sends fileContent instead.
 */
const bring = (contas: ContasJson[], more: object = {}) =>
  shop.call<ImportResponseJson>(ana, "POST", "/contas/importa", { tipo: "pag", contas, ...all, ...more });
/**
 * Reading books nothing by itself: the first test reads its bill twice and still counts two
 * titles, so what is read has to go through bring.
 */
const read = (texto: string) =>
  shop.call<Required<LeDocumentoIaResponseJson>>(ana, "POST", "/contas/le-documento-ia", { texto });
const people = () => ana.records(PersonSchema);

it("registers the supplier of a bill once, however his number is written", async () => {
  const bill = "Fornecedor: Mata Clara Ltda\nCNPJ: 11.222.333/0001-81\nAluguel da sala 12/01/2027 1.000,00";
  const { contas } = await read(bill);
  expect(await bring(contas)).toMatchObject({ total: 1, success: 1 });
  // Just the total is checked here; that the repeated bill made no second title shows in the count
  // of 2 further down.
  expect(await bring(contas)).toEqual(expect.objectContaining({ total: 1 }));
  const again = await read(bill);
  // He is known by now, and so is his bill.
  expect(again.avisos).toEqual([expect.stringContaining("talvez já exista: a conta nº")]);
  // The name lacks "Ltda" this time, so the number has to lead to the supplier who is already
  // registered.
  const file = "Fornecedor;CNPJ;Descrição;Vencimento;Valor\nMata Clara;11.222.333/0001-81;Luz da sala;13/01/2027;50,00";
  await bring([], { fileContent: file });
  // A single match means no second supplier was made, and the number is kept as bare digits
  // although it was sent with dots and a slash.
  expect(people().list({ main: "Mata Clara" })).toMatchObject([{ cpfCnpj: "11222333000181" }]);
  // The first reading may leave pessoaId empty, as the supplier was unknown then, so the second
  // one fills in. The two titles are the rent and the light bill.
  expect(titles(ana).count({ match: { pessoaId: contas[0]!.pessoaId || again.contas[0]!.pessoaId } })).toBe(2);

  // The check digits that fit this CNPJ are 81, so the same number ending in 82 has to be refused.
  const wrong = { descricao: "Luz da sala", valor: 10, vencimento: "2027-01-20T03:00:00Z", pessoaNome: "Outro" };
  expect(await bring([{ ...wrong, pessoaCpfCnpj: "11.222.333/0001-82" }])).toMatchObject({ failed: 1 });
});

it("knows this month's light bill by the one that comes each month, though it costs more than planned", async () => {
  const pessoaId = people().create({ name: "Luz do Vale", cpfCnpj: "06981180000116" }).id;
  const planned = { descricao: "Energia", valor: 400, vencimento: "2027-04-12T03:00:00Z", pessoaId };
  await shop.call(ana, "POST", "/contas", { tipo: "pag", contas: { ...planned, periodicidade: "MENSAL" } });
  const told = async (valor: string) =>
    (await read(`Fornecedor: Luz do Vale\nCNPJ: 06.981.180/0001-16\nEnergia 15/04/2027 ${valor}`)).avisos.join();
  // The planned bill is 400,00 on 12 April. One of 437,22 three days later is still taken for it,
  // and the warning advises correcting its amount; 39,90 is too far off and gives no warning
  // whatever.
  expect(await told("437,22")).toMatch(/talvez já exista: .*400,00.*corrija o valor dela/);
  expect(await told("39,90")).toBe("");
});

it("knows a tax that was typed without a name by its very cents", async () => {
  const das = { descricao: "DAS de março", valor: 1234.56, vencimento: "2027-04-20T03:00:00Z" };
  await shop.call(ana, "POST", "/contas", { tipo: "pag", contas: das });
  const told = async (valor: string) => (await read(`Simples Nacional 20/04/2027 ${valor}`)).avisos.join();
  // The typed title has no person to compare, so the amount must agree exactly: 1.234,56 is
  // recognised, while 1.234,00 is not, though it differs by 56 cents alone.
  expect([await told("1.234,56"), await told("1.234,00")]).toEqual([
    expect.stringContaining("talvez já exista"),
    expect.not.stringContaining("talvez já exista"),
  ]);
});

it("leaves it to the user which of several namesakes is meant, and takes whom he chooses", async () => {
  const ids = ["Mata Verde Hotelaria Ltda", "Mata Verde Pousada Ltda"].map((name) => people().create({ name }).id!);
  const { contas, avisos } = await read("Fornecedor: Mata Verde\nDiárias do hotel 12/01/2027 300,00");
  // An absent id and an empty one both count as undecided; the warning tells the user why no
  // person was filled in.
  expect(contas[0]!.pessoaId ?? "").toBe("");
  expect(avisos.join()).toContain("mais de uma pessoa");
  // Name, amount and day are equal in both rounds and the id alone differs, so each person must
  // get one title: the chosen id outweighs the ambiguous name, and the second debt is no
  // repetition of the first.
  for (const pessoaId of ids) await bring([{ ...contas[0], pessoaId, pessoaNome: "Mata Verde" }]);
  expect(ids.map((pessoaId) => titles(ana).count({ match: { pessoaId } }))).toEqual([1, 1]);
});

it("gives new accounts of the chart the next code, and posts to none that groups others", async () => {
  const chart = ana.records(PlanoContaSchema);
  const group = chart.create({ codigo: "7", nome: "Agrupa", tipo: "D" }).id!;
  // This child is what makes "Agrupa" a grouping account, which the import below must refuse to
  // post to.
  chart.create({ codigo: "7.01", nome: "Dentro", tipo: "D", parentId: group });
  const bill = (planoContaNome: string, valor: number) => ({
    descricao: `Compra de ${planoContaNome}`,
    valor,
    vencimento: "2027-01-20T03:00:00Z",
    pessoaNome: "Papelaria",
    planoContaNome,
  });
  // "Brindes" doesn't exist yet and is created, "Dentro" takes its bill, and "Agrupa" fails
  // because it has an account below it.
  expect(await bring([bill("Brindes", 10), bill("Agrupa", 20), bill("Dentro", 30)])).toMatchObject({
    success: 2,
    failed: 1,
  });
  const made = chart.first({ match: { nome: "Brindes" } })!;
  // Digits without a dot mean that the new account stands at the top level and not inside a group.
  expect(made.codigo).toMatch(/^\d+$/);

  // A refusal is turned into its message, so codes and errors can both be compared as plain
  // strings.
  const create = (planoConta: object) =>
    shop.call<{ planoConta: { codigo: string } }>(ana, "POST", "/plano-contas", { planoConta }).then(
      ({ planoConta: { codigo } }) => codigo,
      (error: Error) => error.message,
    );
  // A code has to continue that of its parent: 1.01.500 can't stand below 7.
  expect(await create({ nome: "Outro grupo", codigo: "1.01.500", parentId: group })).toContain("segue o lugar");
  expect(await create({ nome: "Letras", codigo: "abc" })).toContain("segue o lugar");
  // With 7.01 taken, the next free code below 7 is 7.02; the refused account before it used up
  // none.
  expect(await create({ nome: "Próxima", parentId: group })).toBe("7.02");
  const like = (planoConta: object) =>
    shop
      .call<{ planoContaList: { nome: string }[] }>(ana, "POST", "/plano-contas/list", { planoConta })
      .then(({ planoContaList }) => planoContaList.map(({ nome }) => nome).toSorted());
  // The group itself isn't listed among its children, and sorting the names keeps the check
  // independent of the order of the answer.
  expect(await like({ parentId: group, tipo: "D" })).toEqual(["Dentro", "Próxima"]);
});

it("takes what is still owed from a list that also has paid and cancelled debts", async () => {
  const fileContent = [
    "Cliente;Titulo;Parc;Dt Vencto;Vlr Titulo;Vlr Pago;Dt Pagto;Situacao",
    "Rita;70;1/3;10/02/2027;300,00;300,00;09/02/2027;Pago",
    "Rita;70;2/3;10/03/2027;300,00;100,00;20/02/2027;Parcial",
    "Rita;70;3/3;10/04/2027;300,00;0,00;;Aberto",
    "Rita;71;1/1;10/04/2027;70,00;0,00;;Cancelado",
  ].join("\n");
  // The paid line has 300 - 300 = 0 left and the cancelled one is owed no more, so both count as
  // failed. The partly paid one comes in with 300 - 100 = 200, the open one with its full 300.
  expect(await bring([], { fileContent, tipo: "rec" })).toMatchObject({ success: 2, failed: 2 });
  const owed = titles(ana).list({ match: { pessoaNome: "Rita" }, orderBy: [{ fieldName: "vencimento" }] });
  expect(owed.map(({ numDocumento, parcela, valor }) => [numDocumento, parcela, valor])).toEqual([
    ["70", "2/3", 200],
    ["70", "3/3", 300],
  ]);
  // Without the whole amount, nothing is taken off the balance.
  const balance = "Cliente;Documento;Vencimento;Valor pago;Saldo\nZeca;71;10/02/2027;100,00;200,00";
  await bring([], { fileContent: balance, tipo: "rec" });
  // Saldo is already what remains: taking the 100,00 paid off it again would give 100 instead of
  // 200.
  expect(titles(ana).list({ match: { pessoaNome: "Zeca" } })).toMatchObject([{ valor: 200 }]);
});

it("brings no debt twice when the file comes again with what it lacked", async () => {
  // Gives the number of failed lines followed by each title as document and amount, so a title
  // without a document number begins with a space.
  const run = async (lines: string[], more = {}) => {
    const answer = await bring([], { fileContent: lines.join("\n"), tipo: "rec", ...more });
    const owed = titles(ana).list({ match: { pessoaNome: "Nilo" }, orderBy: [{ fieldName: "numDocumento" }] });
    return [answer.failed, ...owed.map(({ numDocumento, valor }) => `${numDocumento ?? ""} ${valor}`)];
  };
  const lines = ["80;60,00;60,00;20/04/2027", "81;60,00;60,00;20/04/2027", "82;90,00;90,00;20/04/2027"];
  const without = lines.map((line) => line.replace(/^\d+;(.*?);.*?;/, "$1;"));
  // Of the two equal lines of 60,00 one fails as a repetition, which leaves one title of 60 and
  // one of 90.
  expect(await run(["Cliente;Valor;Vencimento", ...without.map((line) => `Nilo;${line}`)])).toEqual([1, " 60", " 90"]);
  const whole = ["Cliente;Documento;Valor;Saldo;Vencimento", ...lines.map((line) => `Nilo;${line}`)];
  // Now the numbers tell the lines apart: the titles of 60 and 90 receive theirs, and the missing
  // second 60 is added. The other round must change nothing.
  for (const _ of [1, 2]) expect(await run(whole)).toEqual([0, "80 60", "81 60", "82 90"]);
  const part = whole.map((line) => line.replace("90,00;90,00", "90,00;40,00"));
  // The balance of 82 has fallen from 90 to 40, and updateIfExists lets the file lower the
  // existing title instead of adding one.
  expect(await run(part, { updateIfExists: true })).toEqual([0, "80 60", "81 60", "82 40"]);
});

it("what was owed before is no income of the month in which its list comes", async () => {
  const fileContent = "Cliente;Vencimento;Valor\nOlavo;10/01/2027;10\nOlavo;20/04/2027;20";
  const days = () =>
    titles(ana)
      .list({ match: { pessoaNome: "Olavo" }, orderBy: [{ fieldName: "vencimento" }] })
      .map(({ createdAt }) => dayOf(createdAt!));
  await bring([], { fileContent, tipo: "rec" });
  // The overdue debt is dated on its own due day, but the one due on 20 April may not carry a
  // creation day in April.
  expect(days()).toEqual(["2027-01-10", "2027-03-31"]);
  await bring([], { fileContent: `${fileContent}\nOlavo;30/04/2027;30`, tipo: "rec", deAntes: true });
  // With deAntes the new line goes back to the end of February, while the two titles that were
  // there keep their dates.
  expect(days()).toEqual(["2027-01-10", "2027-03-31", "2027-02-28"]);
});

it("knows customers whom the list of debts calls by their trade name, or abbreviates beside their code", async () => {
  const tags = [{ value: "customer" }];
  const sol = people().create({ name: "Irmãos Prado Ltda", name2: "Mercado Sol", codigo: "000014", tags }).id;
  const eva = people().create({ name: "Eva Maria Prado", codigo: "000015", tags }).id;
  // Code 14 must find "000014" despite the zeros, the second row has just the trade name kept in
  // name2, and in the third the code backs up an abbreviated name.
  const rows = ["14;Mercado Sol;01/04/2027;10", ";Mercado Sol;02/04/2027;20", "15;EVA M PRADO;03/04/2027;30"];
  await bring([], { fileContent: ["Cod Cliente;Cliente;Vencimento;Valor", ...rows].join("\n"), tipo: "rec" });
  expect([sol, eva].map((pessoaId) => titles(ana).count({ match: { pessoaId } }))).toEqual([2, 1]);
});

it("sales from another system and the list of open debts bring each debt once, whichever comes first", async () => {
  // Builds the file of one sale: a row for the goods, 2 at 30,00, and a row for each payment.
  // Amounts should add up to 60,00, and as the payments have no date, the debt falls due on the
  // day of the sale.
  const sell = (numero: number, name: string, amounts: string[]) => {
    const data = [
      "Número;Situação;Emissão;Cliente;Linha;Código;Descrição;Quantidade;Valor unitário;Total",
      `${numero};FECHADO;05/01/2027;${name};Produto;;Caneca;2;30,00;`,
      ...amounts.map((amount) => `${numero};;;;Pagamento;CREDIARIO;Carnê antigo;;;${amount}`),
    ].join("\n");
    const options = { importPedido: true, importCliente: true, importConta: true, importFormasPagamento: true };
    return shop.call(ana, "POST", "/pedidos/importa", { data, tipo: "ped", ...options });
  };
  const list = (rows: string[], more = {}) =>
    bring([], { fileContent: ["Cliente;Documento;Vencimento;Valor", ...rows].join("\n"), tipo: "rec", ...more });
  const owed = (pessoaNome: string) =>
    titles(ana)
      .list({ match: { pessoaNome }, orderBy: [{ fieldName: "vencimento" }] })
      .map(({ valor, vencimento }) => [valor, vencimento!.slice(0, 10)]);
  await sell(4201, "Davi", ["60,00"]);
  // The zeros in front don't make 004201 another sale. The due day differs too, yet the title
  // keeps 5 January because updateIfExists isn't given.
  await list(["Davi;004201;05/02/2027;60,00"]);
  // The list has instalments of what the sale's file has in one amount.
  await list(["Davi;4201-1;05/02/2027;30,00", "Davi;4201-2;05/03/2027;30,00"]);
  // The other way round: the debt from the list is there first, and the sale that follows must
  // adopt it with its due day of 5 February.
  await list(["Bia;4202;05/02/2027;60,00"]);
  await sell(4202, "Bia", ["60,00"]);
  await sell(4203, "Gil", ["30,00", "30,00"]);
  // Here the sale has two payments of 30,00 itself, so each instalment finds its counterpart and
  // updateIfExists moves the due days to those of the list.
  await list(["Gil;4203-1;05/02/2027;30,00", "Gil;4203-2;05/03/2027;30,00"], { updateIfExists: true });
  expect(["Davi", "Bia", "Gil"].map(owed)).toEqual([
    [[60, "2027-01-05"]],
    [[60, "2027-02-05"]],
    [
      [30, "2027-02-05"],
      [30, "2027-03-05"],
    ],
  ]);
});

it("a debt that is called after its month comes back from its own file as the same", async () => {
  const pessoaId = people().create({ name: "Caio Reis", tags: [{ value: "customer" }] }).id;
  // The description reads like a month but isn't the one in which the debt falls due. At UTC-3,
  // 03:00Z is midnight, so this is the same 5 February as in the file.
  const contas = { descricao: "12/2026", pessoaId, valor: 60, vencimento: "2027-02-05T03:00:00.000Z" };
  await shop.call(ana, "POST", "/contas", { tipo: "rec", contas });
  await bring([], { fileContent: "Descrição;Pessoa;Vencimento;Valor\n12/2026;Caio Reis;05/02/2027;60", tipo: "rec" });
  expect(titles(ana).count({ match: { pessoaId } })).toBe(1);
});

it("what the running month of a brought contract asks for is not owed once more by the list of open debts", async () => {
  const options = { tipo: "TIPO_CONTRACT", importPedido: true, importCliente: true, importServico: true };
  const contract = async (numero: number, dates: string) => {
    const head = "Número;Cliente;Serviço;Valor unitário;Contrato desde;Vencimento;Próximo ciclo";
    const data = `${head}\n${numero};Otto;Mensalidade;99,90;01/01/2026;${dates}`;
    const { report } = await shop.call<{ report: object }>(ana, "POST", "/pedidos/importa", { data, ...options });
    return report;
  };
  await contract(501, "10/04/2027;01/05/2027");
  const fileContent = "Cliente;Vencimento;Valor\nOtto;10/04/2027;99,90\nOtto;10/03/2027;99,90";
  const { success, errosByCategory } = await bring([], { fileContent, tipo: "rec" });
  // Contract 501 already charges 99,90 for 10 April, so that line is refused by naming it; the
  // debt of 10 March lies before and comes in.
  expect([success, JSON.stringify(errosByCategory)]).toEqual([1, expect.stringContaining("501 já cobra este valor")]);
  // The debt came first.
  expect(await contract(502, "10/03/2027;01/04/2027")).toMatchObject({ success: 0, failed: 1 });
  // The refused attempt doesn't block the number: 502 comes in once its due day matches no open
  // debt.
  expect(await contract(502, "10/05/2027;")).toMatchObject({ success: 1 });
});

it("the running month of a contract that somebody types is not owed once more by the list of open debts", async () => {
  const contract = async (name: string) => {
    // For Dora the list has created the person before the contract is typed, so she is looked up
    // first to keep both on the same person.
    const { id, name: nome } = people().first({ match: { name } }) ?? people().create({ name });
    const terms = { startDate: "2026-01-10T03:00:00Z", dueDate: "2027-04-10T03:00:00Z", recurrenceType: "MONTHLY" };
    const servicos = [{ servicoNome: "Mensalidade", quantidade: 1, valorUnitario: 88.8 }];
    const pedido = { tipo: "TIPO_CONTRACT", pessoa: { id, nome }, servicos, contract: terms };
    await shop.call(ana, "POST", "/pedidos", { pedido });
  };
  const owed = (name: string) =>
    bring([], { fileContent: `Cliente;Vencimento;Valor\n${name};10/04/2027;88,80`, tipo: "rec" });
  await contract("Tito");
  expect(await owed("Tito")).toMatchObject({ success: 0, failed: 1 });
  // The debt came first: whoever sees it next morning can still delete one of both.
  await owed("Dora");
  await contract("Dora");
  // Two runs must leave one message, so the check can be repeated without telling the same thing
  // again.
  for (let i = 0; i < 2; i++) await tellBilledTwice(ana);
  // The inbox may hold other messages, so it is narrowed by title. The one left is about Dora;
  // Tito's debt was refused and gives no cause for a warning.
  const told = inboxOf(ana, "loja.admin").flatMap(({ title, body = "" }) => (/duas vezes/.test(title!) ? body : []));
  expect(told).toEqual([expect.stringContaining("Dora, R$ 88,80")]);
});

it("a list of debts that comes again with corrected lines corrects them, and bills nobody twice", async () => {
  const bringList = (rows: string[], more = {}) =>
    bring([], { fileContent: ["Cliente;Vencimento;Valor", ...rows].join("\n"), tipo: "rec", ...more });
  const owed = () =>
    ["Rute", "Hugo"].map((pessoaNome) =>
      titles(ana)
        .list({ match: { pessoaNome }, orderBy: [{ fieldName: "vencimento" }] })
        .map(({ valor, vencimento }) => `${valor} ${dayOf(vencimento!)}`),
    );
  await bringList(["Rute;10/04/2027;150,00", "Rute;10/05/2027;150,00", "Hugo;12/04/2027;80,00"]);
  const corrected = ["Rute;10/04/2027;105,00", "Rute;10/05/2027;150,00", "Hugo;21/04/2027;80,00"];
  // Without updateIfExists the two changed lines fail and the unchanged one counts as neither.
  // Nina is new and comes in; toSpliced works on a copy, so she is missing from the next file.
  expect(await bringList(corrected.toSpliced(1, 0, "Nina;10/04/2027;150,00"))).toMatchObject({ success: 1, failed: 2 });
  // Rute's 150 becomes 105 on the same day, and Hugo's 80 moves from 12 to 21 April: either the
  // amount or the day may be what was corrected.
  expect(await bringList(corrected, { updateIfExists: true })).toMatchObject({ updated: 2 });
  expect(owed()).toEqual([["105 2027-04-10", "150 2027-05-10"], ["80 2027-04-21"]]);
  // A list of new debts alone says nothing about those of before.
  expect(await bringList(["Rute;10/06/2027;150,00", "Hugo;21/04/2027;15,00"])).toMatchObject({ success: 2 });
  // Three titles from before and two new ones: Hugo's 15,00 stands beside his 80 of the same day
  // instead of replacing it.
  expect(owed().flat()).toHaveLength(5);
});

it("the next list of equal instalments leaves open what is due before it begins", async () => {
  const bringList = (...rows: string[]) =>
    bring([], { fileContent: ["Cliente;Vencimento;Valor", ...rows].join("\n"), tipo: "rec", updateIfExists: true });
  const fee = (month: number) => `Aluna Sofia;10/0${month}/2027;480,00`;
  await bringList(fee(4), fee(5));
  // April is missing and June is new at the same amount, which looks like a moved due day. Even
  // with updateIfExists, April must not be turned into June.
  await bringList(fee(5), fee(6));
  const owed = titles(ana).list({ match: { pessoaNome: "Aluna Sofia" }, orderBy: [{ fieldName: "vencimento" }] });
  expect(owed.map(({ vencimento }) => dayOf(vencimento!))).toEqual(["2027-04-10", "2027-05-10", "2027-06-10"]);
});

it("a debt that was let off here doesn't come back with the next file, unless all of the first one was cancelled", async () => {
  const bringList = (...rows: string[]) =>
    bring([], { fileContent: ["Cliente;Documento;Vencimento;Valor", ...rows].join("\n"), tipo: "rec" });
  const [ivo, ada] = ["Ivo;77;10/04/2027;90,00", "Ada;;10/04/2027;30,00"];
  const cancel = async (pessoaNome: string) => {
    // Asking for PENDENTE passes over titles cancelled earlier, which matters when Ivo is
    // cancelled a second time below.
    const { id } = titles(ana).first({ match: { pessoaNome, situacao: "PENDENTE" } })!;
    await shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Perdoada pelo dono" });
    return id;
  };
  await bringList(ivo, ada);
  const id = await cancel("Ivo");
  // Ivo's cancelled title still holds back his line, Ada's is open and unchanged and counts as
  // neither, and Eva is the one success.
  expect(await bringList(ivo, ada, "Eva;;10/04/2027;40,00")).toMatchObject({ success: 1, failed: 1 });
  await shop.call(ana, "DELETE", `/contas/${id}`);
  // Once the cancelled title is deleted too, nothing remembers the debt and Ivo's line comes in
  // anew.
  expect(await bringList(ivo, ada)).toMatchObject({ success: 1 });
  for (const name of ["Ivo", "Ada"]) await cancel(name);
  // Now both debts of this file are cancelled, so it is taken as a fresh start and both come back.
  expect(await bringList(ivo, ada)).toMatchObject({ success: 2 });
});

it("a debt that was paid here on another day, or for less, doesn't come back with the next file", async () => {
  const rows = ["Gil;10/04/2027;90,00", "Lia;10/04/2027;30,00", "Noé;10/04/2027;50,00"];
  const bringList = () => bring([], { fileContent: ["Cliente;Vencimento;Valor", ...rows].join("\n"), tipo: "rec" });
  await bringList();
  // Gil's due day and Lia's amount are changed before payment, so neither title matches its line
  // exactly any more; Noé stays open and unchanged for comparison.
  for (const [pessoaNome, contas] of [
    ["Gil", { vencimento: "2027-04-30T03:00:00Z" }],
    ["Lia", { valor: 25 }],
  ] as const) {
    const { id } = titles(ana).first({ match: { pessoaNome } })!;
    // The mask names just the changed field, so the rest of the title stays as it was imported.
    await shop.call(ana, "PUT", `/contas/${id}`, { contas, updateMask: { paths: Object.keys(contas) } });
    bookPayment(ana, id!, { tipoPagamento: "PIX", valor: pessoaNome === "Gil" ? 90 : 25, isWhole: true });
  }
  // All three lines are recognised as known: they are counted in the total, but neither as new nor
  // as failed.
  expect(await bringList()).toMatchObject({ total: 3, success: 0, failed: 0 });
});
