/*
 * Sends sales documents through the export and import routes between two companies: "old" hands
 * files out and "fresh" takes them in, and the checks read the records left in the new one. Both
 * companies are made once and kept for all tests, so the order of the tests matters: the first
 * counts people and products in a company that is still empty, and later ones clear the orders
 * they would trip over but leave people, products and payment methods. The helpers take and hand
 * wrap the two routes.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { ExportOrdersResponseJson, ImportReportJson, ImportResponseJson } from "#schema/pedido/tools_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { orders } from "./shared/orders.ts";

let shop: TestCompanies;
let old: Context;
let fresh: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([
    { id: "antiga", name: "Antiga" },
    { id: "nova", name: "Nova" },
  ]);
  [old, fresh] = [shop.as("antiga.admin"), shop.as("nova.admin")];
  // Only the old company gets a product and a payment method. The new one starts without, so what
  // it has later must come from the files or from the test itself.
  old
    .records(ProdutoSchema)
    .create({ nome: "Café", codigoProduto: "C1", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "cafe");
  old.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
});
afterAll(() => shop.close());

/**
 * Imports as the new company with everything allowed that a plain table needs. Payment methods,
 * updates and bookings are left out, so a test has to ask for them through the second argument,
 * which is spread last and can override any default.
 */
const take = async (data: string, more: object = {}): Promise<ImportReportJson> =>
  (
    await shop.call<ImportResponseJson>(fresh, "POST", "/pedidos/importa", {
      data,
      tipo: "ped",
      fileName: "vendas.csv",
      importPedido: true,
      importCliente: true,
      importVendedor: true,
      importProduto: true,
      importServico: true,
      ...more,
    })
  ).report!;
/**
 * Exports all "ped" documents of the old company and decodes the Base64 content to text, which can
 * go straight into take.
 */
const hand = async (format: string) => {
  const file = (await shop.call<ExportOrdersResponseJson>(old, "POST", "/pedidos/export", { format, type: "ped" }))
    .export!;
  return Buffer.from(file.fileContent!, "base64").toString("utf8");
};

/**
 * Four rows make three documents: the two rows numbered 1 belong together, and the second of them
 * leaves the customer blank. Document 2 carries a status that gets it refused, and markup in the
 * customer's name. Quantities and prices use decimal commas.
 */
const table = `Número;Cliente;CPF/CNPJ;Produto;Quantidade;Preço;Situação
1;Rita Prado;529.982.247-25;Café;2;12,50;PENDENTE
1;;;Queijo;1,5;64;
2;João <b>Lima</b>;;Café;1;12,50;ABERTO
3;Rita Prado;;Café;3;12,50;PENDENTE`;

it("takes the good documents of a table, names the bad one, and takes none twice", async () => {
  // A check alone reports the same counts as the real import but must leave no order behind.
  expect(await take(table, { validateOnly: true })).toMatchObject({ success: 2, failed: 1 });
  expect(orders(fresh).count()).toBe(0);
  const report = await take(table);
  expect(report).toMatchObject({ success: 2, failed: 1 });
  expect(report.htmlReport).toMatch(/Lima.*ABERTO.*não existe/);
  // The total comes from both rows: 2 × 12.50 is 25, and 1.5 × 64 is 96, together 121. The tax
  // number is kept as digits only.
  expect(orders(fresh).first({ match: { numero: 1 } })).toMatchObject({
    valorTotal: 121,
    importado: true,
    pessoa: { nome: "Rita Prado", cpfCnpj: "52998224725" },
    situacao: "PENDENTE",
  });
  // Documents 1 and 3 share one customer, and the refused document 2 must not leave its own
  // behind. The two products are Café and Queijo.
  expect([fresh.records(PersonSchema).count(), fresh.records(ProdutoSchema).count()]).toEqual([1, 2]);
  // Without updateIfExists the numbers 1 and 3 are refused because they exist by now, and 2 still
  // fails for its status, hence three.
  expect(await take(table)).toMatchObject({ failed: 3 });
  // Reads the stock of each product, with a missing quantity as 0, to show that updating the same
  // sales doesn't move goods a second time.
  const stock = () =>
    fresh
      .records(ProdutoSchema)
      .list()
      .map(({ quantidadeEstoqueTotal }) => Number(quantidadeEstoqueTotal ?? 0));
  const before = stock();
  expect(await take(table, { updateIfExists: true })).toMatchObject({ success: 2 });
  expect([orders(fresh).count(), stock()]).toEqual([2, before]);
  // What was paid elsewhere since would go on being owed here.
  const later = await take(table.replaceAll("PENDENTE", "FECHADO"), { updateIfExists: true });
  expect(later).toMatchObject({ success: 0, htmlReport: expect.stringContaining("aqui continua em aberto") });
  // A single payment row for order 1, which has nothing paid here yet. The whole 50 is therefore
  // the difference that the refusal must name.
  const deposit = "Número;Cliente;Linha;Código;Descrição;Total\n1;Rita Prado;Pagamento;DINHEIRO;Dinheiro;50";
  const paid = await take(deposit, { updateIfExists: true });
  expect(paid).toMatchObject({ success: 0, htmlReport: expect.stringContaining("50,00 a mais no arquivo") });
});

it.each(["EXPORT_FORMAT_CSV", "EXPORT_FORMAT_JSON"])(
  "brings into another company what was handed out as %s, and moves money only where asked",
  async (format) => {
    // The orders go between the two formats, but payment methods stay, which the expectations
    // below have to allow for.
    for (const { id = "" } of orders(fresh).list()) orders(fresh).remove(id);
    for (const { id = "" } of orders(old).list()) orders(old).remove(id);
    // The note holds a line break and double quotes, so it only survives the CSV round trip if its
    // cell is quoted and read back properly.
    const { pedido } = await shop.call<{ pedido: { id: string; numero: number } }>(old, "POST", "/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { nome: "Balcão" },
        descontoValor: 1.5,
        obs: 'Linha 1\nLinha "2"',
        produtos: [{ produtoId: "cafe", quantidade: 3 }],
      },
    });
    // Pays the sale in full: 3 × 10 less the discount of 1.50 is 28.50. That is why it must arrive
    // as closed.
    await shop.call(old, "POST", `/pedidos/${pedido.id}/payments`, {
      payments: [{ formaPagamentoId: "cash", valorPago: 28.5 }],
    });
    const file = await hand(format);
    const movements = () => fresh.records(MovimentoCaixaSchema).count();
    const before = movements();
    const refused = await take(file);
    // The refusal for an unknown payment method can only be seen while the new company has none.
    // The first format brings the method in, so the second run skips this check.
    if (!fresh.records(PaymentMethodSchema).count()) expect(refused).toMatchObject({ failed: 1 });
    // In the second run the import above may have taken the sale already, so the result is left
    // open here and the order itself is checked next.
    expect(await take(file, { importFormasPagamento: true, updateIfExists: false })).toBeDefined();
    expect(orders(fresh).first({ match: { numero: pedido.numero } })).toMatchObject({
      situacao: "FECHADO",
      valorTotal: 28.5,
      valorTotalPago: 28.5,
      obs: 'Linha 1\nLinha "2"',
    });
    // The sale arrives paid, yet without lancaCaixa the till must not gain a movement.
    expect(movements()).toBe(before);
    // The same file again, as it comes back with changes in other documents.
    expect(await take(file, { updateIfExists: true })).toMatchObject({
      htmlReport: expect.stringContaining("1 já finalizado"),
    });
    // The sale has to go first: as a finished one it would count as unchanged, and its payment
    // would not be booked.
    for (const { id = "" } of orders(fresh).list()) orders(fresh).remove(id);
    await take(file, { importFormasPagamento: true, lancaCaixa: true });
    // One payment in the file makes exactly one movement.
    expect(movements()).toBe(before + 1);
  },
);

it("dates what is owed for an imported sale on the day of that sale", async () => {
  // Goes through the ids of both companies and tries each in both. An id may exist in only one of
  // them, or be gone already, so it is looked up before it is removed.
  for (const { id = "" } of [...orders(old).list(), ...orders(fresh).list()])
    for (const company of [old, fresh]) if (orders(company).find(id)) orders(company).remove(id);
  // A payment by this method is no money in hand: lancarContasReceber makes it a debt of the
  // customer.
  old
    .records(PaymentMethodSchema)
    .create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "house");
  const pessoa = {
    id: old.records(PersonSchema).create({ name: "Rita Prado", cpfCnpj: "52998224725" }).id,
    nome: "Rita Prado",
    cpfCnpj: "52998224725",
  };
  const { pedido } = await shop.call<{ pedido: { id: string } }>(old, "POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos: [{ produtoId: "cafe", quantidade: 3 }] },
  });
  await shop.call(old, "POST", `/pedidos/${pedido.id}/payments`, {
    payments: [{ formaPagamentoId: "house", valorPago: 30 }],
  });
  // Turns today's date into a past day throughout the exported text, so that the day of the sale
  // and the day of the import can be told apart.
  const file = (await hand("EXPORT_FORMAT_JSON")).replaceAll(new Date().toISOString().slice(0, 10), "2024-03-05");
  expect(await take(file, { importFormasPagamento: true, importConta: true })).toMatchObject({ success: 1 });
  const owed = () => fresh.records(ContasSchema).list();
  // The debt is the full 3 × 10, and its date must be the one in the file, not that of the import.
  expect(owed()).toMatchObject([{ valor: 30, createdAt: expect.stringContaining("2024-03-05") }]);
});

it("takes contracts with their terms: what runs goes on, and what was over stays so", async () => {
  // Twelve days ahead of whatever day the test runs, so the next cycle is still to come.
  const soon = dayText(addDays(today(), 12));
  // 901 runs on. 900 has the same contract number but its next cycle is long past, so it may come
  // in as ended. 902 is refused for its recurrence, and 903 because a running contract holds A-1
  // already. The order of the rows matters for that last case.
  const rows = [
    "Número;Cliente;Serviço;Linha;Preço;Número do contrato;Recorrência;Contrato desde;Próximo ciclo",
    `901;Rita Prado;Café;Serviço;310;A-1;Mensal;10/03/2025;${soon}`,
    "900;Rita Prado;Café;Serviço;290;A-1;Mensal;10/03/2025;10/04/2025",
    "902;Rita Prado;Café;Serviço;50;A-2;quinzenal;10/03/2025;",
    `903;Rita Prado;Café;Serviço;310;A-1;mensal;10/03/2025;${soon}`,
  ];
  // The file names no readjustment plan; the contract is expected to take this default one.
  const plan = fresh.records(ReadjustmentPlanSchema).create({ name: "Anual", padrao: true });
  const report = await take(rows.join("\n"), { tipo: "TIPO_CONTRACT" });
  expect(report).toMatchObject({ success: 2, failed: 2 });
  // The s flag lets the dot cross line breaks, and the pattern wants both refusals in the order of
  // the rows.
  expect(report.htmlReport).toMatch(/quinzenal.*já tem o contrato nº A-1/s);
  const terms = (numero: number) => orders(fresh).first({ match: { tipo: "TIPO_CONTRACT", numero } })!.contract!;
  expect([terms(901), terms(900)]).toMatchObject([
    {
      number: "A-1",
      status: "CONTRACT_STATUS_ACTIVE",
      recurrenceType: "MONTHLY",
      fullPeriodTotal: 310,
      recurrenceDueDate: startOf(addDays(today(), 12)),
      readjustment: { planId: plan.id },
    },
    { number: "A-1", status: "CONTRACT_STATUS_INACTIVE" },
  ]);
});

it("takes services for what they are, also from lists that don't tell the kinds of lines", async () => {
  // Sends the same line under a different heading each time: one names services, the other is a
  // mere description.
  const list = (column: string, numero: number) =>
    take(`Número;Cliente;${column};Valor\n${numero};Rita Prado;Curso de inglês;350`, { tipo: "TIPO_CONTRACT" });
  expect([await list("Serviço", 951), await list("Descrição", 952)]).toMatchObject([{ success: 1 }, { success: 1 }]);
  const taken = [951, 952].map((numero) => orders(fresh).first({ match: { tipo: "TIPO_CONTRACT", numero } })!);
  // Either way there must be no product and one service of 350, even though the second list never
  // says what kind of line it is.
  expect(taken.map(({ produtos, servicos }) => [produtos?.length ?? 0, servicos?.map(({ total }) => total)])).toEqual([
    [0, [350]],
    [0, [350]],
  ]);
});

it("takes nobody for a namesake, and no goods for those that have their code here", async () => {
  const products = fresh.records(ProdutoSchema);
  // Takes code 77 in the new company, so the rows below all point at a code that already belongs
  // to sugar.
  products.create({ nome: "Açúcar", codigoProduto: "77", un: "UN", valorUnitario: 5, situacao: "ATIVO" }, "sugar");
  // Two people of the same name: a file that gives only the name can't tell which is meant.
  for (const id of ["joao", "other"]) fresh.records(PersonSchema).create({ name: "João Silva" }, id);
  // 961 uses code 77 for something else, 962 for a variant of the sugar, and 963 names the
  // ambiguous person as its customer. 961 names him only as the seller.
  const rows = [
    "961;Rita Prado;77;Geleia;20;João Silva",
    "962;Rita Prado;77;Açúcar cristal;6",
    "963;João Silva;77;Açúcar;5",
  ];
  const report = await take(["Número;Cliente;Código;Produto;Preço;Vendedor", ...rows].join("\n"));
  expect(report.htmlReport).toMatch(/2 incluído.*963.*mais de uma pessoa com o nome/s);
  const [jelly, sugar] = [961, 962].map((numero) => orders(fresh).first({ match: { numero } })!.produtos![0]!);
  expect(sugar!.produtoId).toBe("sugar");
  // An ambiguous seller doesn't get the sale refused, as an ambiguous customer does. The name is
  // kept without a link to either person.
  expect(orders(fresh).first({ match: { numero: 961 } })!.vendedor).toEqual({ nome: "João Silva" });
  // The jelly becomes a product of its own with an empty code, since 77 stays with the sugar.
  expect(products.get(jelly!.produtoId!)).toMatchObject({ nome: "Geleia", codigoProduto: "" });
});
