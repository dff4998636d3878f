/*
 * Runs the register of products through its routes, as the administrator of one of two test
 * companies in the same group. The imports without names load the rules that the routes need. The
 * tests share one store and build on each other in places: some look for products or makers that
 * an earlier one created, so their order matters. A test that puts settings or a sharing group
 * into the store takes them out again. What the gateway does after its answer, such as passing on
 * costs, is awaited by polling.
 */
import "../../core/savedFilters.rules.ts";
import "./bulk.rules.ts";
import "./labels.rules.ts";
import "./priceTables.rules.ts";
import { updateProduct } from "./products.rules.ts";
import "./registers.rules.ts";
import "./stock.rules.ts";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { FacetsResponseJson } from "#schema/filter/filter_pb.js";
import { EtiquetaSchema, type EtiquetaJson } from "#schema/etiqueta/etiqueta_pb.js";
import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";
import type { AlteracoesConjuntasResponseJson, ListProdutoRequestJson } from "#schema/produto/service_pb.js";
import {
  TabelaPrecoSchema,
  type PrecoResolvidoJson,
  type TabelaPrecoJson,
} from "#schema/tabelapreco/tabelapreco_pb.js";
import { OrgGroupSchema } from "#schema/org/org_group_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { VariationSchema, type VariationJson } from "#schema/variation/variation_pb.js";
import { afterAll, describe, expect, it, vi } from "vitest";
import { runners } from "../../core/threads.ts";
import type { Context } from "../../core/context.ts";
import { findRoute } from "../../core/routes.ts";
import { startClock } from "../../core/starting.ts";
import { makeTestCompanies, outcome } from "../../core/testCompanies.ts";
import { readSource } from "../reports/shared/sources.ts";
import { moveStock } from "../stock/shared/moveStock.ts";

/**
 * The two companies belong to one group, but share records only while a test has put a group with
 * a sync list into the store.
 */
const companies = makeTestCompanies(
  [
    { id: "emporio", name: "Empório", groupId: "grupo" },
    { id: "filial", name: "Filial", groupId: "grupo" },
  ],
  findRoute,
);
afterAll(companies.close);
const context = companies.as("emporio.admin");

const call = <T>(verb: string, path: string, body?: object) => companies.call<T>(context, verb, path, body);
/**
 * Returns the product as the gateway answered it, with its id and whatever was filled in, not what
 * was sent.
 */
const create = async (produto: ProdutoJson) =>
  (await call<{ produto: ProdutoJson }>("POST", "/produtos", { produto })).produto;
/**
 * Sends the whole record without a mask, as a simple program would. Quantities of variations that
 * already have an id are therefore ignored.
 */
const save = async (produto: ProdutoJson) =>
  (await call<{ produto: ProdutoJson }>("PUT", "/produtos", { id: produto.id, produto })).produto;
/**
 * Reads the stored record past the routes, so a test sees what was kept and not only what was
 * answered.
 */
const get = (id = "") => context.records(ProdutoSchema).get(id);
/**
 * Reduces the answer to names, in the order of the list, so an expectation checks the choice and
 * the order at once.
 */
const list = async (request: ListProdutoRequestJson) =>
  (await call<{ produtoList: ProdutoJson[] }>("POST", "/produtos/list", request)).produtoList.map(({ nome }) => nome);

describe("a product", () => {
  it("needs no more than a name, and keeps what follows from its data", async () => {
    // Neither unit nor state is sent, the name has spaces around it, the ncm has dots, and serial
    // control is asked for together with a therapeutic class.
    const honey = await create({
      nome: " Mel silvestre ",
      codigoReferencia: "A1",
      hasSerialControl: true,
      classeTerapeutica: 2,
      tipoReceituario: 2,
      ncm: "0409.00.00",
    });
    // The reference code has moved into codes and its old member is emptied. The therapeutic class
    // switches batch control on and serial control off, although the caller asked for the
    // opposite.
    expect(honey).toMatchObject({
      nome: "Mel silvestre",
      un: "UN",
      situacao: "ATIVO",
      codes: ["A1"],
      codigoReferencia: "",
      ncm: "04090000",
      hasBatchControl: true,
      hasSerialControl: false,
    });
  });

  it("with a therapeutic class names its prescription and keeps its batch control", async () => {
    const medicine = { nome: "Zolpidem", classeTerapeutica: 2 };
    // The class alone is refused; the prescription has to come with it.
    await expect(create(medicine)).rejects.toThrow('Informe a "Receita exigida"');
    const stored = await create({ ...medicine, tipoReceituario: 2 });
    // Switching batch control off is no error, but it is overruled as long as the class stands.
    expect(await save({ ...stored, hasBatchControl: false })).toMatchObject({ hasBatchControl: true });
  });

  it("comes among the others once it is deleted, where a list asks for that", async () => {
    // Only the first product is kept for comparison, though both are created, in this order.
    const [first] = [await create({ nome: "Queijo A" }), await create({ nome: "Queijo C" })];
    // The broom is deleted as well, to show that asking for deleted products does not switch off
    // the search text.
    for (const nome of ["Queijo B", "Vassoura velha"]) await call("DELETE", `/produtos/${(await create({ nome })).id}`);
    const filter = { main: "queijo" };
    expect(await list({ filter, includeDeleted: true })).toEqual(["Queijo A", "Queijo B", "Queijo C"]);
    // The second page of one product each is the deleted one, so deleted products are sorted in
    // among the others before the page is cut, and not appended at the end.
    expect(await list({ filter: { ...filter, limit: 1, page: 2 }, includeDeleted: true })).toEqual(["Queijo B"]);
    expect(await list({ filter })).toEqual([first!.nome, "Queijo C"]);
  });

  it("shares its codes with no other, and remembers its prices", async () => {
    const coffee = await create({ nome: "Café", codigoBarra: "7891000000012", valorUnitario: 30 });
    // The message names the product that has the code, not just the conflict.
    expect(await outcome(create({ nome: "Outro", codigoBarra: "7891000000012" }))).toMatch(
      /PRODUTO_JA_CADASTRADO.*já está em Café/,
    );
    // Four digits of an ncm are refused, and the whole change with them.
    expect(await outcome(save({ ...coffee, ncm: "0901" }))).toMatch(/8 dígitos/);
    await save({ ...coffee, valorUnitario: 32.9 });
    const { historicoPreco } = await save({ ...get(coffee.id), precoVendaAtacado: 29 });
    // Exactly two entries are expected: the price of 30 from the creation leaves none, but shows
    // up as the earlier price of the first change. The wholesale price had no value before, hence
    // 0.
    expect(historicoPreco).toMatchObject([
      { tipoPreco: "avista", valor: 32.9, precoAnterior: 30, userNome: "emporio.admin" },
      { tipoPreco: "atacado", valor: 29, precoAnterior: 0 },
    ]);
  });
});

it("a category's new name reaches its products without undoing what others change meanwhile", async () => {
  const { categoria } = await call<{ categoria: CategoriaJson }>("POST", "/categorias", {
    categoria: { nome: "Doces" },
  });
  const products: ProdutoJson[] = [];
  // The name of the category is stored in each product as well, which is why a new name has to be
  // carried over to them.
  for (const nome of ["Cocada", "Quindim", "Brigadeiro"])
    products.push(await create({ nome, categoriaId: categoria.id, categoriaNome: "Doces" }));
  // Every product has a turn of its own.
  let now = 0;
  // Each look at the clock moves it on by a second, so work that measures its own time believes
  // its turn is over after each product and lets others in.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  const renaming = call("PUT", `/categorias/${categoria.id}`, { categoria: { ...categoria, nome: "Confeitaria" } });
  // Writes a new price straight into the records, as somebody would who works on the same products
  // during the renaming.
  const change = () =>
    products.forEach(({ id }) => context.records(ProdutoSchema).update(id!, { ...get(id), valorUnitario: 9 }));
  // Gives the renaming time to begin, so that the change of prices falls into the middle of it.
  await new Promise((resolve) => setImmediate(resolve));
  change();
  // Somebody has an even better name, while the first one is on its way.
  await Promise.all([
    renaming,
    call("PUT", `/categorias/${categoria.id}`, { categoria: { ...categoria, nome: "Doçaria" } }),
  ]);
  // Both must hold in the end: the later of the two names has won, and the price of 9 has not been
  // overwritten by a product that was read before the change.
  await vi.waitFor(() => {
    for (const { id } of products) expect(get(id)).toMatchObject({ categoriaNome: "Doçaria", valorUnitario: 9 });
  });
  clock.mockRestore();
  // In a large company others work on while the products are looked for: one comes into the category then.
  const other = await create({ nome: "Pudim" });
  // The search answers with the type name and the id in one string, and the fake below has to do
  // the same.
  const found = [...products.map(({ id }) => `${ProdutoSchema.typeName} ${id}`)];
  // Stands in for the search of a large store. Its first call moves another product into the
  // category and still answers with the old list, so that product is reached only if the search is
  // asked again.
  const search = {
    work: vi.fn(() =>
      search.work.mock.calls.length > 1
        ? Promise.resolve([...found, `${ProdutoSchema.typeName} ${other.id}`])
        : save({ ...other, categoriaId: categoria.id, categoriaNome: "Doçaria" }).then(() => found),
    ),
    call: vi.fn(),
    aside: vi.fn(),
  };
  runners.set(companies.store, search as never);
  // Makes the store pass for a large one, so that the renaming takes the way through the search.
  const size = vi.spyOn(companies.store, "isLarge").mockReturnValue(true);
  await call("PUT", `/categorias/${categoria.id}`, { categoria: { ...categoria, nome: "Sobremesas" } });
  // Four names: the product that came in late, and the three that were there from the start.
  await vi.waitFor(() =>
    expect([other, ...products].map(({ id }) => get(id).categoriaNome)).toEqual(Array(4).fill("Sobremesas")),
  );
  runners.delete(companies.store);
  size.mockRestore();
});

it("a category that companies share has one name in the products of all of them", async () => {
  // Only categories are shared here; each company keeps products of its own.
  const sync = [{ collection: "ORG_GROUP_COLLECTION_CATEGORIA" }];
  // Written straight into the store, under an empty company, as the group belongs to neither of
  // the two.
  companies.store.put(OrgGroupSchema.typeName, "", {
    id: "grupo",
    data: { id: "grupo", orgIds: ["emporio", "filial"], sync },
  });
  const branch = companies.as("filial.admin");
  const { categoria } = await call<{ categoria: CategoriaJson }>("POST", "/categorias", {
    categoria: { nome: "Chás" },
  });
  // The branch sends only the id of the category, which was created in the other company.
  const { produto } = await companies.call<{ produto: ProdutoJson }>(branch, "POST", "/produtos", {
    produto: { nome: "Erva-doce", categoriaId: categoria.id },
  });
  await call("PUT", `/categorias/${categoria.id}`, { categoria: { ...categoria, nome: "Infusões" } });
  // Read in the branch, while the renaming was ordered in the other company.
  expect(branch.records(ProdutoSchema).get(produto.id!).categoriaNome).toBe("Infusões");
  // Taken out again, or the following tests would run with shared categories.
  companies.store.remove(OrgGroupSchema.typeName, "", "grupo");
});

it("a product and its unit stay while some of it is left, of one size or in another company of the group", async () => {
  // Now the products themselves are shared, while each company still has its own stock of them.
  companies.store.put(OrgGroupSchema.typeName, "", {
    id: "grupo",
    data: { id: "grupo", orgIds: ["emporio", "filial"], sync: [{ collection: "ORG_GROUP_COLLECTION_PRODUTO" }] },
  });
  const branch = companies.as("filial.admin");
  const move = (where: Context, produtoId: string, quantidade: number) =>
    moveStock(where, { origem: "MANUAL", origemId: crypto.randomUUID() }, [{ lineId: "1", produtoId, quantidade }]);
  const { id = "" } = await create({ nome: "Caneca" });
  // The stock lies in the branch alone; the company that deletes has none itself and is refused
  // all the same.
  move(branch, id, 9);
  expect(await outcome(call("DELETE", `/produtos/${id}`))).toContain("Caneca ainda tem 9 UN em estoque em Filial");
  // Brings the balance back to 0, so that the same mug can be deleted further down.
  move(branch, id, -9);
  const sand = await create({ nome: "Areia", un: "KG" });
  const colours = { a: { attributes: { Cor: "Azul" } }, v: { attributes: { Cor: "Verde" } } };
  const apron = await create({ nome: "Avental", variations: colours });
  // Looked up by its display name, so the test doesn't depend on the key under which the entry is
  // stored.
  const green = Object.entries(apron.variations!).find(([, { displayName }]) => displayName === "Verde")!;
  move(branch, green[1].id!, 2);
  // The form is sent without the green one, which amounts to taking that variation out.
  const { [green[0]]: _green, ...others } = apron.variations!;
  expect(await outcome(save({ ...apron, variations: others }))).toContain(
    "Há 2 UN de Avental - Verde em estoque em Filial",
  );
  move(branch, sand.id!, 30);
  // A changed unit would turn 30 kilos into 30 grams without any movement, so it is refused while
  // some is left.
  expect(await outcome(save({ ...sand, un: "G" }))).toContain("Há 30 KG de Areia em estoque em Filial");
  expect(await outcome(call("DELETE", `/produtos/${id}`))).toBe("done");
  // The function around the move turns an error that is thrown at once into a rejected promise,
  // which outcome can then put into words. Stock can't be booked to a product that was deleted.
  expect(await outcome((async () => move(branch, id, 4))())).toContain("Caneca foi excluído do cadastro");
  companies.store.remove(OrgGroupSchema.typeName, "", "grupo");

  // From here on nothing is shared; this part concerns variations within one company.
  const variations = { m: { attributes: { Tamanho: "M" } }, g: { attributes: { Tamanho: "G" } } };
  const shirt = await create({ nome: "Blusa", valorUnitario: 80, variations });
  const [large, medium] = Object.values(shirt.variations!).map((entry) => entry.id!);
  // One size has 5 and the other -5, so the total of the product is 0, and only a look at each
  // size reveals the 5 pieces.
  move(context, large!, 5);
  move(context, medium!, -5);
  expect(await outcome(call("DELETE", `/produtos/${shirt.id}`))).toContain("ainda tem 5 UN");
  // The size was entered without a price of its own. Its copy has no parent any more to take one
  // from, and so carries the 80 itself.
  const { produto } = await call<{ produto: ProdutoJson }>("POST", `/produtos/${large}/clone`);
  expect(produto.valorUnitario).toBe(80);
});

it("what lies on the shelf is not made into something that is put together at the sale", async () => {
  const { id = "" } = await create({ nome: "Cesta" });
  const part = await create({ nome: "Geleia" });
  // Without composicaoFixa this is a set, put together at the sale, which has no stock of its own.
  const recipe = { composto: true, composicao: [{ itemId: part.id, quantidade: 2 }] };
  moveStock(context, { origem: "MANUAL", origemId: id }, [{ lineId: "1", produtoId: id, quantidade: 3 }]);
  // The 3 pieces on the shelf would belong to nothing once the product became a set.
  expect(await outcome(save({ ...get(id), ...recipe }))).toContain("Há 3 UN de Cesta em estoque");
  // With composicaoFixa the product is made ahead by a recipe and can lie on a shelf, so its stock
  // is no obstacle.
  expect(await outcome(save({ ...get(id), ...recipe, composicaoFixa: true }))).toBe("done");
});

it("no recipe within recipes grows so large that everybody waits for it, not even from the inside", async () => {
  const { id: sugar } = await create({ nome: "Açúcar" });
  // The same part is listed as often as wanted, which makes a recipe large without the need for
  // many products.
  const of = (itemId: string | undefined, count: number) => ({
    composto: true,
    composicaoFixa: true,
    composicao: Array.from({ length: count }, () => ({ itemId, quantidade: 1 })),
  });
  const dough = await create({ nome: "Massa", ...of(sugar, 1) });
  let whole = dough;
  // Each holds the one before it 9 times, so the last contains 9 * 9 * 9 = 729 doughs, with one
  // sugar each.
  for (const nome of ["Bolo", "Torta", "Mesa"]) whole = await create({ nome, ...of(whole.id, 9) });
  // The dough grows from 1 sugar to 10, which makes 7290 in the last product. The dough itself
  // stays small; the limit is broken three levels above it, and the message names that product.
  const grown = save({ ...get(dough.id!), ...of(sugar, 10) });
  expect(await outcome(grown)).toContain("Mesa teria mais de 2000 componentes");
  // A change that doesn't enlarge the recipe still goes through.
  expect(await outcome(save({ ...get(dough.id!), ...of(sugar, 1), nome: "Massa fina" }))).toBe("done");
  // Counts depth instead of size: each layer holds one of the layer below, so the number of parts
  // grows slowly while the levels pile up.
  const layers = async () => {
    for (let level = 0; level < 9; level++) whole = await create({ nome: "Camada", ...of(whole.id, 1) });
  };
  expect(await outcome(layers())).toContain("mais de 10 níveis");
});

it("goods are counted by size or not at all: a product with stock of its own does not become one with variations", async () => {
  const { id = "" } = await create({ nome: "Jaqueta" });
  const move = (quantidade: number) =>
    moveStock(context, { origem: "AJUSTE", origemId: crypto.randomUUID() }, [
      { lineId: "1", produtoId: id, quantidade },
    ]);
  move(10);
  // The entry has no id yet, so its quantity counts as an opening count and is not ignored.
  const sizes = (quantity: number) => ({ p: { attributes: { Tamanho: "P" }, quantity } });
  // Refused although both figures are 10: the stock of the product would not become that of the
  // size by itself.
  expect(await outcome(save({ ...get(id), variations: sizes(10) }))).toContain("Jaqueta tem 10 UN em estoque");
  move(-10);
  // With the product's own stock at 0 the size may be entered, and its 10 pieces are booked to it.
  await save({ ...get(id), variations: sizes(10) });
  expect(get(id).quantidadeEstoqueTotal).toBe(10);
  // Out of sale and on again, the pieces are still those of their size.
  await save({ ...get(id), variations: {} });
  // No quantity is sent this time. The 10 pieces come back with the size that had them before.
  await save({ ...get(id), variations: { p: { attributes: { Tamanho: "P" } } } });
  expect(get(id).quantidadeEstoqueTotal).toBe(10);
});

it("a shared product gets variations or becomes a kit only when no company has stock of its own left", async () => {
  // The sharing group is told to keep the records on deletion; nothing is deleted in this test,
  // only changed.
  const sync = [{ collection: "ORG_GROUP_COLLECTION_PRODUTO", onDelete: "ORG_GROUP_DELETE_KEEP" }];
  companies.store.put(OrgGroupSchema.typeName, "", {
    id: "grupo",
    data: { id: "grupo", orgIds: ["emporio", "filial"], sync },
  });
  const { id = "" } = await create({ nome: "Colete" });
  // Seven pieces lie in the branch, while the company that makes the changes has none.
  moveStock(companies.as("filial.admin"), { origem: "MANUAL", origemId: id }, [
    { lineId: "1", produtoId: id, quantidade: 7 },
  ]);
  const left = "7 UN em estoque em Filial";
  const variations = { p: { attributes: { Tamanho: "P" } } };
  // Turning into a product with variations is refused because of the other company's stock, and
  // the message says where it lies.
  expect(await outcome(save({ ...get(id), variations }))).toContain(`Colete tem ${left}`);
  const { id: itemId } = await create({ nome: "Zíper" });
  const kit = { composto: true, composicao: [{ id: "1", itemId, quantidade: 1 }] };
  // The same holds for a set. Both refusals leave the product as it was, so one product serves for
  // both.
  expect(await outcome(save({ ...get(id), ...kit }))).toContain("Há 7 UN de Colete em estoque em Filial");
  companies.store.remove(OrgGroupSchema.typeName, "", "grupo");
});

it("a form that was opened before names nothing that was deleted since", async () => {
  const { categoria } = await call<{ categoria: CategoriaJson }>("POST", "/categorias", {
    categoria: { nome: "Sazonais" },
  });
  // Created without a category, so that the reference to the deleted one comes in only with the
  // later changes.
  const cake = await create({ nome: "Panetone" });
  await call("DELETE", `/categorias/${categoria.id}`);
  // Carries the name next to the id, as a form does that was opened before the deletion.
  const changes = { filtro: { ids: [cake.id] }, categoria: { id: categoria.id, nome: categoria.nome } };
  const refused = 'O registro "Sazonais" foi excluído';
  expect(await outcome(call("POST", "/produtos/alteracoes-conjuntas", changes))).toContain(refused);
  // A single save is refused like a change of many. Only the id is sent here, and the message
  // still gives the name of the deleted category.
  expect(await outcome(save({ ...cake, categoriaId: categoria.id }))).toContain(refused);
});

it("what is made of a product follows its cost, also through a dough, where the company wants it", async () => {
  const flour = await create({ nome: "Farinha", un: "KG", precoCusto: 4 });
  // A batch yields 10 kilos, so the cost of a kilo is the total of the parts divided by 10.
  const recipe = (nome: string, part: ProdutoJson, quantidade: number) =>
    create({
      nome,
      un: "KG",
      composto: true,
      composicaoFixa: true,
      rendimento: 10,
      composicao: [{ itemId: part.id, quantidade, valorUnitario: part.precoCusto }],
    });
  // 8 kilos at 4 make 32, which is 3.2 for each of the 10 kilos. The bread below takes that figure
  // for its part.
  const dough = await recipe("Massa", flour, 8);
  const bread = await recipe("Pão", { ...dough, precoCusto: 3.2 }, 12);
  // Flour made of bread, which is made of dough, which is made of flour: costs that follow each
  // other round this circle would never come to rest.
  const circle = {
    ...get(flour.id),
    composto: true,
    composicao: [{ itemId: bread.id, quantidade: 0, valorUnitario: 0 }],
  };
  await expect(save(circle)).rejects.toThrow("Pão já leva Farinha na composição");
  // An older one holds up nobody.
  context.records(ProdutoSchema).update(flour.id!, circle);
  // The circle was written past the check, as an old record might hold it. A save that doesn't
  // bring it in anew is accepted.
  await save({ ...get(flour.id), precoCusto: 5 });
  // Without the setting of the company, no cost is worked out from the recipes, so both stay at 0.
  expect([get(dough.id).precoCusto, get(bread.id).precoCusto]).toEqual([0, 0]);
  const settings = context.records(ConfigSchema);
  settings.create({ nome: "Empório", vendas: { propagaCustoFichaTecnica: true } }, "emporio");
  // Flour at 6 gives 8 * 6 / 10 = 4.8 for the dough and 12 * 4.8 / 10 = 5.76 for the bread. Flour
  // keeps its 6, although the circle in its record leads back to it.
  await save({ ...get(flour.id), precoCusto: 6 });
  await expect.poll(() => [dough, bread, flour].map(({ id }) => get(id).precoCusto)).toEqual([4.8, 5.76, 6]);
  // Made of flour itself and of the dough: both count, whichever follows first. What was changed together follows as well.
  const cake = await create({
    nome: "Torta",
    composto: true,
    composicaoFixa: true,
    composicao: [
      { itemId: flour.id, quantidade: 1, valorUnitario: 6 },
      { itemId: dough.id, quantidade: 1, valorUnitario: 4.8 },
    ],
  });
  // Flour at 10 makes the dough 8 and the bread 9.6. The cake has no yield given and takes one of
  // each: 10 + 8 = 18. Had it been reckoned before the dough followed, it would have stayed at
  // 14.8.
  await save({ ...get(flour.id), precoCusto: 10 });
  await expect.poll(() => [dough, bread, cake].map(({ id }) => get(id).precoCusto)).toEqual([8, 9.6, 18]);
  // Both are changed in one transaction, the dough first. The 20 typed for the dough doesn't last:
  // its recipe gives 8 * 20 / 10 = 16, then 19.2 for the bread and 20 + 16 = 36 for the cake.
  context.transaction(() =>
    [dough, flour].forEach(({ id }) => updateProduct(context, id!, { ...get(id), precoCusto: 20 })),
  );
  await expect.poll(() => [dough, bread, cake].map(({ id }) => get(id).precoCusto)).toEqual([16, 19.2, 36]);
  // All of them cost a tenth more, once, also where each product has a turn of its own.
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  // Raising a cost by a tenth and following a raised part must not add up: the dough ends at 16 *
  // 1.1 = 17.6, not at 19.36.
  await call("POST", "/produtos/alteracoes-conjuntas", {
    filtro: { ids: [flour, dough, bread, cake].map(({ id }) => id) },
    reprecificacao: { reajusteCustoPercentual: 10 },
  });
  clock.mockRestore();
  // The cost inside each part is polled, because the products' own costs may already look right
  // before the recipes have followed.
  await expect
    .poll(() => [dough, bread, cake].map(({ id }) => get(id).composicao!.map(({ valorUnitario }) => valorUnitario)))
    .toEqual([[22], [17.6], [22, 17.6]]);
  expect([flour, dough, bread, cake].map(({ id }) => get(id).precoCusto)).toEqual([22, 17.6, 21.12, 39.6]);
  // A gram costs less than a cent.
  const yeast = await create({ nome: "Fermento", un: "G", precoCusto: 0.0055 });
  const starter = await create({
    nome: "Levain",
    un: "G",
    composto: true,
    composicaoFixa: true,
    rendimento: 1000,
    composicao: [{ itemId: yeast.id, quantidade: 800, valorUnitario: 0.0055 }],
  });
  const loaf = await create({
    nome: "Pão rústico",
    composto: true,
    composicaoFixa: true,
    composicao: [{ itemId: starter.id, quantidade: 500, valorUnitario: 0.0044 }],
  });
  await save({ ...get(yeast.id), precoCusto: 0.0075 });
  // 800 * 0.0075 / 1000 = 0.006 for the starter, and 500 of that make 3 for the loaf. Rounded to
  // cents, the starter would be 0.01 and the loaf 5.
  await expect.poll(() => [starter, loaf].map(({ id }) => get(id).precoCusto)).toEqual([0.006, 3]);
  // Later tests expect a company without this setting.
  settings.remove("emporio");
});

it("recipes follow a cost also where a stop comes first, and a form that was read before brings no old one back", async () => {
  const settings = context.records(ConfigSchema);
  settings.create({ nome: "Empório", vendas: { propagaCustoFichaTecnica: true } }, "emporio");
  const milk = await create({ nome: "Leite", precoCusto: 5 });
  // 10 * 5 = 50 is the cost of the cheese at first; it follows at once here, as the setting is
  // already on.
  const cheese = await create({
    nome: "Queijo",
    composto: true,
    composicaoFixa: true,
    composicao: [{ itemId: milk.id, quantidade: 10, valorUnitario: 5 }],
  });
  // What comes after a change is never begun.
  const stop = vi.spyOn(companies.store, "afterwards").mockImplementation(() => undefined);
  await save({ ...get(milk.id), precoCusto: 6 });
  stop.mockRestore();
  // Shows that the stop worked: the milk costs 6, but the cheese still has its old 50.
  expect(get(cheese.id).precoCusto).toBe(50);
  // Starting up again must find the work that was left over, without another change of the milk.
  await startClock(companies.store)();
  await expect.poll(() => get(cheese.id).precoCusto).toBe(60);
  // Taken from the cheese as it was read before the milk rose. The unit cost is left out, as
  // nobody typed it, and the quantity goes from 10 to 8.
  const typed = cheese.composicao!.map(({ valorUnitario: _asRead, ...part }) => ({ ...part, quantidade: 8 }));
  await call("PUT", "/produtos", {
    id: cheese.id,
    produto: { id: cheese.id, composicao: typed },
    updateMask: { paths: ["composicao"] },
  });
  // The unit cost comes from the stored recipe, where it is 6 by now, and not from the 5 of the
  // old reading. The total is reckoned anew: 8 * 6 = 48.
  expect(get(cheese.id)).toMatchObject({
    precoCusto: 48,
    composicao: [{ valorUnitario: 6, quantidade: 8, total: 48 }],
  });
  settings.remove("emporio");
});

it("a recipe that another program writes in grams takes no kilos out of stock", async () => {
  const flour = await create({ nome: "Farinha", un: "KG", precoCusto: 4 });
  // 600 g at 0.004 a gram, while the flour itself is kept in kilos.
  const part = { itemId: flour.id, un: "G", quantidade: 600, valorUnitario: 0.004 };
  const bread = await create({ nome: "Broa", composto: true, composicaoFixa: true, composicao: [part] });
  // Converted into the unit of the part: 0.6 KG at 4, and the total is 2.4 either way. Taken as
  // written, 600 would have left the stock as kilos.
  const own = [{ un: "KG", quantidade: 0.6, valorUnitario: 4, total: 2.4 }];
  expect(bread.composicao).toMatchObject(own);
  // Saving the converted recipe again must not convert it a second time.
  expect((await save(bread)).composicao).toMatchObject(own);
});

it("a list shows what is on sale, and every product that is named", async () => {
  const ids: string[] = [];
  // Sixty are more than the 50 of a usual page, and the first of them is off sale.
  for (let i = 0; i < 60; i++)
    ids.push((await create({ nome: `Doce ${i}`, codigoProduto: `D${i}`, situacao: i ? "ATIVO" : "INATIVO" })).id!);
  // Products named by id come all, with the inactive one among them and without a page limit.
  expect(await list({ ids })).toHaveLength(60);
  // The same with the ids inside the filter, where even an explicit limit of 50 is passed over.
  expect(await list({ filter: { ids, limit: 50 } })).toHaveLength(60);
  // A search by text falls back on what is on sale, which leaves out the first: 59.
  expect(await list({ filter: { main: "doce", limit: 100 } })).toHaveLength(59);
  expect(await list({ filter: { main: "doce", limit: 100 }, ignoreSituacaoPadrao: true })).toHaveLength(60);
  // A condition on the state in the filter is enough to switch the default off; no other flag is
  // needed.
  expect(await list({ filter: { main: "doce", conditions: [{ fieldName: "situacao", value: "INATIVO" }] } })).toEqual([
    "Doce 0",
  ]);
  const facets = await companies.call<FacetsResponseJson>(context, "POST", "/filters/facets", {
    module: "produto",
    filter: { main: "doce" },
    facetFields: ["situacao"],
  });
  // The total counts only the 59 on sale, but the values of the state show the inactive one too: a
  // facet is not narrowed by the default on its own field, or nobody could choose the other value.
  expect(facets).toMatchObject({
    filteredTotal: "59",
    fields: [
      {
        values: [
          { value: "ATIVO", count: "59" },
          { value: "INATIVO", count: "1" },
        ],
      },
    ],
  });
  // "D1" stands in ten other codes.
  expect(await list({ filter: { main: "d1" } })).toEqual(["Doce 1"]);
  // Product codes that are asked for as such match exactly, with no need for the search by text.
  expect(await list({ productCodes: ["D1", "D2"] })).toEqual(["Doce 1", "Doce 2"]);
  for (const nome of ["Pimenta-de-cheiro doçura", "Bala de doce", "Agridoce"]) await create({ nome });
  // Names that begin with the word take the places 0 to 58, sorted as text, so 9 comes last. Then
  // follows the name with the word further on, and after it the one where it is only part of a
  // word.
  expect(await list({ filter: { main: "doce", limit: 61 }, bestFirst: true })).toMatchObject({
    0: "Doce 1",
    58: "Doce 9",
    59: "Bala de doce",
    60: "Agridoce",
  });
  // The digits 500 stand in this barcode, so the search finds the smaller jar as well; only the
  // ranking by name puts it second.
  await create({ nome: "Geleia de amora 250 g", codigoBarra: "7896500804889" });
  await create({ nome: "Geleia de amora 500 g" });
  expect(await list({ filter: { main: "geleia 500", limit: 9 }, bestFirst: true })).toEqual([
    "Geleia de amora 500 g",
    "Geleia de amora 250 g",
  ]);
});

it("out of stock is what can have stock: no kit, but what is made by a recipe", async () => {
  const { id: produtoId } = await create({ nome: "Teste vela" });
  const composicao = [{ produtoId, quantidade: 2 }];
  // The two products differ only in composicaoFixa: this one is a set, the next is made by a
  // recipe.
  await create({ nome: "Teste kit", composto: true, composicao });
  await create({ nome: "Teste pão", composto: true, composicaoFixa: true, composicao });
  // None of the three has ever had stock, so all of them meet the limit of 0, and the condition on
  // kit alone decides.
  const ask = (value: string) =>
    list({
      filter: {
        main: "teste",
        conditions: [
          { fieldName: "quantidadeEstoqueTotal", operator: "LTE", value: "0" },
          { fieldName: "kit", value },
        ],
      },
    });
  // The bread counts as out of stock like a plain product, because something made ahead can be on
  // the shelf. A set is left out, as its stock is that of its parts.
  expect(await ask("false")).toEqual(["Teste pão", "Teste vela"]);
  expect(await ask("true")).toEqual(["Teste kit"]);
});

it("finds the products that no note takes, as the fiscal check counts them", async () => {
  await create({ nome: "Guia coleira" });
  await create({ nome: "Guia vela", ncm: "34060000" });
  // The condition names a question and not a stored member: it has to be understood as a missing
  // ncm.
  const conditions = [{ fieldName: "semNcm", value: "true" }];
  expect(await list({ filter: { main: "guia", conditions } })).toEqual(["Guia coleira"]);
});

describe("variations", () => {
  // Builds an entry without an id, that is, a new variation, unless the caller passes one in more.
  const entry = (color: string, size: string, more: VariationEntryJson = {}): VariationEntryJson => ({
    attributes: { Cor: color, Tamanho: size },
    ...more,
  });
  // Finds an entry by its display name, whatever key it is stored under.
  const inFamily = (product: ProdutoJson, name: string) =>
    Object.values(product.variations!).find(({ displayName }) => displayName === name)!;

  it("keep their identity and their stock when they are renamed", async () => {
    const apron = await create({
      nome: "Avental",
      valorUnitario: 79.9,
      variations: { a: entry("Azul", "M", { quantity: 5 }), b: entry("Azul", "G") },
    });
    const medium = inFamily(apron, "Azul, M");
    // The total of the product is the sum of its sizes, of which only one has any pieces.
    expect([apron.quantidadeEstoqueTotal, medium.quantity]).toEqual([5, 5]);
    // Each variation is stored as a product of its own, named after its parent and its attributes,
    // and points back to the parent.
    expect(get(medium.id)).toMatchObject({
      nome: "Avental - Azul, M",
      quantidadeEstoqueTotal: 5,
      variation: { parentId: apron.id, isVariationChild: true },
    });

    // The id stays in what is sent, while the quantity and the old display name are left out.
    const { quantity: _, displayName: __, ...same } = medium;
    // Key and size are both new; the id alone says that it is the same variation.
    const renamed = await save({
      ...apron,
      variations: { x: { ...same, attributes: { Cor: "Azul", Tamanho: "GG" } } },
    });
    // The stock has stayed with the id, although the form sent no quantity.
    expect(inFamily(renamed, "Azul, GG")).toMatchObject({ id: medium.id, quantity: 5 });
    expect(Object.keys(renamed.variations!)).toHaveLength(1);
    // The size that the form left out is set inactive rather than deleted, so it can still be
    // read.
    expect(get(inFamily(apron, "Azul, G").id).situacao).toBe("INATIVO");
    expect(get(medium.id).nome).toBe("Avental - Azul, GG");
  });

  it("are found by their code as long as they are on sale", async () => {
    const sandal = await create({
      nome: "Sandália",
      variations: {
        a: entry("Preta", "37", { barcode: "7891000100103" }),
        b: entry("Preta", "38", { barcode: "7891000100110" }),
      },
    });
    const scan = (main: string) => list({ filter: { main } });
    // Scanning a size finds its product, since variations are hidden from a search.
    expect(await Promise.all(["7891000100103", "7891000100110"].map(scan))).toEqual([["Sandália"], ["Sandália"]]);
    const { id: _, ...kept } = inFamily(sandal, "Preta, 37");
    // Only size 37 is sent, so size 38 goes out of sale. The product itself stays on sale.
    await save({ ...sandal, variations: { a: { ...kept, id: inFamily(sandal, "Preta, 37").id } } });
    // The code of the dropped size finds nothing. Its parent would pass the check of the state, so
    // the state of the size itself must decide.
    expect(await Promise.all(["7891000100103", "7891000100110"].map(scan))).toEqual([["Sandália"], []]);
    // Also where the page itself asks for what is on sale.
    expect(await list({ situacao: "ATIVO", filter: { main: "7891000100110" } })).toEqual([]);
    // The state may also arrive as a condition of the filter rather than as a member of the
    // request; the outcome has to be the same.
    expect(
      await list({ filter: { main: "7891000100110", conditions: [{ fieldName: "situacao", value: "ATIVO" }] } }),
    ).toEqual([]);
  });

  it("cost what their product does, until one was bought at a cost of its own", async () => {
    const coat = await create({
      nome: "Casaco",
      precoCusto: 80,
      variations: { a: entry("Azul", "M"), b: entry("Azul", "GG") },
    });
    const costs = () => ["Azul, M", "Azul, GG"].map((name) => get(inFamily(coat, name).id).precoCusto);
    // The larger size gets a cost of its own, saved on its own record.
    await save({ ...get(inFamily(coat, "Azul, GG").id), precoCusto: 95 });
    await save({ ...get(coat.id), descricao: "De lã" });
    // Saving the product for another reason must not put its 80 over the 95.
    expect(costs()).toEqual([80, 95]);
    await save({ ...get(coat.id), precoCusto: 85 });
    // A new cost of the product reaches only the size that has none of its own.
    expect(costs()).toEqual([85, 95]);
  });

  it("stand in the order of their template, whichever was changed last", async () => {
    // The template lists the size first but gives the colour the lower order, so the colour has to
    // sort first. Its values are not alphabetical either, which tells the two ways of sorting
    // apart.
    const template = context.records(VariationSchema).create({
      name: "Tamanhos",
      attributes: { Tamanho: { order: 2, values: ["P", "M", "G"] }, Cor: { order: 1, values: ["Preto", "Azul"] } },
    });
    const [small, medium, blue, own] = [
      entry("Preto", "P"),
      entry("Preto", "M"),
      entry("Azul", "P"),
      entry("Preto", "Único"),
    ];
    // Sent in an order that is wrong throughout, with one size that the template doesn't know.
    const shirt = await create({
      nome: "Polo",
      variation: { templateId: template.id },
      variations: { own, blue, medium, small },
    });
    // Within a colour the sizes follow the template, and the unknown one comes after them. Blue
    // comes last, as the template names it second.
    expect(Object.values(shirt.variations!).map(({ displayName }) => displayName)).toEqual([
      "Preto, P",
      "Preto, M",
      "Preto, Único",
      "Azul, P",
    ]);
  });

  it("follow the new name of an attribute, and are not entered a second time under it", async () => {
    const attributes = { Tam: { values: ["P", "M"], order: 1 } };
    const { variation } = await call<{ variation: VariationJson }>("POST", "/variations/create", {
      variation: { name: "Tamanhos", active: true, attributes },
    });
    const coat = await create({
      nome: "Capa",
      variation: { templateId: variation.id },
      variations: { m: { attributes: { Tam: "M" }, quantity: 4 } },
    });
    const [child] = Object.values(coat.variations!);
    // The attribute keeps its values and its order and changes only its name. That has to be taken
    // for a new name, and not for one attribute removed and another added.
    await call("PUT", "/variations/update", {
      id: variation.id,
      variation: { ...variation, attributes: { Tamanho: attributes.Tam } },
    });
    const [renamed, ...others] = Object.values(get(coat.id).variations!);
    // The empty list matters as much as the entry: a second entry under the new name would mean
    // that the old one was not recognised.
    expect([renamed, others]).toMatchObject([{ id: child!.id, attributes: { Tamanho: "M" }, quantity: 4 }, []]);
  });

  it("come back with their stock and codes when a combination that was taken out is entered again", async () => {
    const socks = await create({
      nome: "Meia",
      variations: {
        a: entry("Azul", "M", { quantity: 5, barcode: "7891000000098", sku: "ME-1" }),
        b: entry("Azul", "G"),
      },
    });
    const medium = inFamily(socks, "Azul, M");
    // Stripped of id and quantity, what is left serves as a pattern to show that the other size
    // has not changed.
    const { id: _, quantity: __, ...large } = inFamily(socks, "Azul, G");
    // Takes the medium size out while it still has 5 pieces and a barcode.
    await save({ ...socks, variations: { b: inFamily(socks, "Azul, G") } });
    // Entered again like a new one, without an id or a barcode and with a small letter in the
    // colour.
    const again = await save({
      ...get(socks.id),
      variations: { a: entry("azul", "M"), b: inFamily(socks, "Azul, G") },
    });
    // The old variation is found by its combination, regardless of case, and brings its id, pieces
    // and codes along.
    expect(Object.values(again.variations!)).toMatchObject([
      { id: medium.id, quantity: 5, barcode: "7891000000098", sku: "ME-1", active: true },
      large,
    ]);
    expect(get(medium.id)).toMatchObject({ situacao: "ATIVO", codigoBarra: "7891000000098" });
  });

  it("are made by the recipe of their product, until one of them has its own", async () => {
    const cloth = await create({ nome: "Malha", un: "M", precoCusto: 10 });
    const recipe = (quantidade: number) => ({
      composto: true,
      composicaoFixa: true,
      composicao: [{ itemId: cloth.id, quantidade, valorUnitario: 10 }],
    });
    const shirt = await create({
      nome: "Regata",
      ...recipe(1),
      variations: { a: entry("Azul", "M"), b: entry("Azul", "GG") },
    });
    // Reads the parent and then each child from the store, so it sees what was passed on and not
    // what an earlier answer said.
    const cloths = () =>
      ["Azul, M", "Azul, GG"].map((name) => get(inFamily(get(shirt.id), name).id).composicao?.[0]?.quantidade);
    expect(cloths()).toEqual([1, 1]);
    // From now on the larger size has a recipe of its own and no longer follows.
    await save({ ...get(inFamily(shirt, "Azul, GG").id), ...recipe(1.3) });
    await save({ ...get(shirt.id), ...recipe(0.9) });
    expect(cloths()).toEqual([0.9, 1.3]);
    // Taking the recipe away from the product takes it from the size that followed, too, while the
    // other keeps its own.
    await save({ ...get(shirt.id), composto: false, composicao: [] });
    expect(cloths()).toEqual([undefined, 1.3]);
    // A set that is put together at the sale is no recipe, but one of its variations may be such a set.
    const set = await create({
      nome: "Conjunto",
      ...recipe(1),
      composicaoFixa: false,
      variations: { a: entry("Azul", "M"), b: entry("Azul", "G") },
    });
    // The same parts, but put together at the sale. Given to one variation only.
    const three = { ...recipe(3), composicaoFixa: false };
    await save({ ...get(inFamily(set, "Azul, G").id), ...three });
    // An unrelated change of the product, which passes on its data to the variations once more.
    await save({ ...get(set.id), valorUnitario: 50 });
    // The parent's set is not handed down as a recipe, and the set of the other variation is not
    // wiped out by it.
    expect(get(inFamily(set, "Azul, M").id).composto).toBe(false);
    expect(get(inFamily(set, "Azul, G").id)).toMatchObject({
      composto: true,
      composicaoFixa: false,
      composicao: [{ quantidade: 3 }],
    });
  });

  it("are each there once, hide from searches and show on request", async () => {
    // The two differ only in case and in a space at the end, so they are the same combination.
    const twice = { nome: "Boné", variations: { a: entry("Azul", "M"), b: entry("azul ", "m") } };
    expect(await outcome(create(twice))).toMatch(/Já existe uma variação com essa combinação/);
    const cap = await create({ nome: "Boné", variations: { a: entry("Preto", "U", { barcode: "7891000000029" }) } });
    expect(await list({ filter: { main: "boné" } })).toEqual(["Boné"]);
    expect(await list({ filter: { main: "boné" }, includeVariationChildren: true })).toEqual([
      "Boné",
      "Boné - Preto, U",
    ]);
    // With variations included, the code leads to the variation itself instead of its parent.
    expect(await list({ filter: { main: "7891000000029" }, includeVariationChildren: true })).toEqual([
      "Boné - Preto, U",
    ]);
    // The code doesn't occur in the name of the product, and ranking by name must not lose it.
    expect(await list({ filter: { main: "7891000000029", limit: 12 }, bestFirst: true })).toEqual(["Boné"]);
    // Asked for by their parent, only the variations come, without the parent itself.
    expect(await list({ parentProductId: cap.id, includeVariationChildren: true, filter: { limit: 1000 } })).toEqual([
      "Boné - Preto, U",
    ]);
  });

  it("take no stock back from a form that did not count", async () => {
    const shirt = await create({ nome: "Camisa", variations: { a: entry("Azul", "M", { quantity: 5 }) } });
    // Splits off the quantity, as a form does that shows the variations but counts nothing.
    const [[key, { quantity: _, ...row }]] = Object.entries(shirt.variations!);
    // The sale names the product and, beside it, the variation from which the 2 pieces are taken.
    moveStock(context, { origem: "VENDA", origemId: "1" }, [
      { lineId: "1", produtoId: shirt.id!, variationProductId: row.id, quantidade: -2 },
    ]);
    // The entry was read before the sale. Its price is to be taken over, but it must not bring the
    // 5 pieces back: 5 - 2 = 3 stay.
    await save({ ...shirt, variations: { [key]: { ...row, valorUnitario: 50 } } });
    expect(get(row.id)).toMatchObject({ quantidadeEstoqueTotal: 3, valorUnitario: 50 });
    expect(get(shirt.id).quantidadeEstoqueTotal).toBe(3);
    // A program that read the whole product before the sale, and writes it back.
    await call("PUT", "/produtos", { id: shirt.id, produto: { ...shirt, nome: "Camisa polo" } });
    expect(get(shirt.id)).toMatchObject({ nome: "Camisa polo", quantidadeEstoqueTotal: 3 });
    // A change on the child's own form shows in its parent.
    await save({ ...get(row.id), valorUnitario: 45 });
    // The parent keeps a copy of the price in its entry, which must follow a change made on the
    // child.
    expect(inFamily(get(shirt.id), "Azul, M").valorUnitario).toBe(45);
  });
});

describe("changes of many", () => {
  const change = (request: object) =>
    call<AlteracoesConjuntasResponseJson>("POST", "/produtos/alteracoes-conjuntas", request);

  it("reprice on top of the cost, and name what has none", async () => {
    const tea = await create({ nome: "Chá", precoCusto: 10, valorUnitario: 13.5, margemLucro: 35 });
    const gift = await create({ nome: "Brinde", valorUnitario: 5 });
    // A cost 5 % higher is 10.5, and with the margin of 35 % the price becomes 14.175, rounded to
    // 14.18.
    const answer = await change({
      filtro: { ids: [tea.id, gift.id] },
      reprecificacao: { recalcularPrecos: true, reajusteCustoPercentual: 5 },
    });
    // The gift has no cost to reckon from. It is named and keeps its price, yet it is among the 2
    // that the answer counts.
    expect(answer).toMatchObject({ quantidadeAlterada: 2, produtosSemCusto: ["Brinde"] });
    expect([get(tea.id).precoCusto, get(tea.id).valorUnitario, get(gift.id).valorUnitario]).toEqual([10.5, 14.18, 5]);
    // A margin on the sale is a share of the price, not of the cost: 10.5 / 0.7 = 15. Stored is
    // the margin on the cost, 4.5 / 10.5 = 42.86 %.
    await change({ filtro: { ids: [tea.id] }, reprecificacao: { recalcularPrecos: true, margemSobreVenda: 30 } });
    expect([get(tea.id).margemLucro, get(tea.id).valorUnitario]).toEqual([42.86, 15]);
  });

  it("lower no price because its cost has risen, where it was raised by hand since its margin was set", async () => {
    const rope = await create({ nome: "Corda", precoCusto: 30, valorUnitario: 45, margemLucro: 50 });
    // Raises the price from 45 to 54, while the stored margin stays at 50 %. The price is now 1.8
    // times the cost.
    await call("POST", "/altera_preco", { ids: [rope.id], tipo_preco_alterar: "avista", percentual: 20 });
    const reprecificacao = { recalcularPrecos: true, reajusteCustoPercentual: 10 };
    await change({ filtro: { ids: [rope.id] }, reprecificacao });
    // The price keeps its distance from the cost: 33 * 1.8 = 59.4. From the stored margin it would
    // be 49.5, less than the 54 before the rise.
    expect(get(rope.id)).toMatchObject({ precoCusto: 33, valorUnitario: 59.4 });
    // A higher rise makes no lower price, and a small fall doesn't undo what was raised.
    await change({ filtro: { ids: [rope.id] }, reprecificacao: { ...reprecificacao, reajusteCustoPercentual: 25 } });
    // 33 * 1.25 = 41.25, and 1.8 times that is 74.25.
    expect(get(rope.id)).toMatchObject({ precoCusto: 41.25, valorUnitario: 74.25 });
    await change({ filtro: { ids: [rope.id] }, reprecificacao: { ...reprecificacao, reajusteCustoPercentual: -4 } });
    // With a falling cost too, the factor of 1.8 stays: 39.6 * 1.8 = 71.28.
    expect(get(rope.id)).toMatchObject({ precoCusto: 39.6, valorUnitario: 71.28 });
  });

  it("leave a printed price list with what the till charges", async () => {
    // The credit price is below the cash price, and there is no wholesale price.
    const rice = await create({ nome: "Arroz", valorUnitario: 30, precoVendaAprazo: 22, precoVendaAtacado: 0 });
    const [row] = (await readSource(context, "produto", { conditions: [{ fieldName: "id", value: rice.id }] })) as [
      object,
    ];
    // The list shows the credit price as no lower than the cash price, 30 instead of the stored
    // 22. A wholesale price of 0 stays 0 and is not filled in.
    expect(row).toMatchObject({ valorUnitario: 30, precoVendaAprazo: 30, precoVendaAtacado: 0 });
  });

  it("reprice credit and wholesale as far from the cash price as they were, without a profit on the profit", async () => {
    const prices = { precoCusto: 10, valorUnitario: 20, margemLucro: 100 };
    // One product without credit and wholesale prices, one with both, at 1.1 and 0.9 times the
    // cash price.
    const same = await create({ nome: "Caneca", ...prices });
    const own = await create({ nome: "Copo", ...prices, precoVendaAprazo: 22, precoVendaAtacado: 18 });
    await change({
      filtro: { ids: [same.id, own.id] },
      reprecificacao: { recalcularPrecos: true, margemLucro: 50 },
    });
    const pricesOf = ({ id }: ProdutoJson) => {
      const { valorUnitario, precoVendaAprazo = 0, precoVendaAtacado = 0 } = get(id);
      return [valorUnitario, precoVendaAprazo, precoVendaAtacado];
    };
    // A margin of 50 % on a cost of 10 gives 15 for both. The distances are kept, 15 * 1.1 = 16.5
    // and 15 * 0.9 = 13.5, and prices that did not exist are not invented.
    expect([same, own].map(pricesOf)).toEqual([
      [15, 0, 0],
      [15, 16.5, 13.5],
    ]);
    // A 0 that is sent counts as an answer and not as a missing one: both prices fall together
    // with the cash price.
    const none = { margemLucroAprazo: 0, margemDescontoAtacado: 0 };
    await change({ filtro: { ids: [own.id] }, reprecificacao: { recalcularPrecos: true, ...none } });
    expect(pricesOf(own)).toEqual([15, 15, 15]);
  });

  // The price is twice the cost, which the stored margin says in one case and contradicts in the
  // other. The result must be the same.
  it.each([[0], [100]])(
    "keep the fractions of a cent that a screw costs, with a profit of %s%%",
    async (margemLucro) => {
      const screw = await create({ nome: "Parafuso", precoCusto: 0.0149, valorUnitario: 0.0298, margemLucro });
      await change({
        filtro: { ids: [screw.id] },
        reprecificacao: { recalcularPrecos: true, reajusteCustoPercentual: 10 },
      });
      // 0.0149 * 1.1 = 0.01639 is kept with four places as 0.0164, and doubled it is 0.0328. Two
      // places would have turned the cost into 0.02.
      expect(get(screw.id)).toMatchObject({ precoCusto: 0.0164, valorUnitario: 0.0328 });
    },
  );

  it("have prices earn the taxes of their sale, as the calculator does", async () => {
    const dfe = { regimeTributario: "NORMAL", tributacaoId: "venda" };
    // The two rates together take 5 + 18 = 23 % from the sale, which the price has to earn on top
    // of the margin.
    context
      .records(TributacaoSchema)
      .create({ nome: "Venda", ipiAliquota: 5, icmsPorUf: { "": { aliquota: 18 } } }, "venda");
    const config = context.records(ConfigSchema);
    config.create({ nome: "Empório", dfe }, "emporio");
    const chair = await create({ nome: "Cadeira", precoCusto: 99.99, valorUnitario: 100 });
    await change({ filtro: { ids: [chair.id] }, reprecificacao: { recalcularPrecos: true, margemLucro: 33 } });
    // Removed before the expectation, so that a failure here leaves no setting behind for the
    // other tests.
    config.remove("emporio");
    // 33 % of the cost are left once 23 % of the profit have gone.
    expect(get(chair.id).valorUnitario).toBe(142.84);
  });

  it("take variations along, and leave no product at its cost or without one", async () => {
    const blue = { attributes: { Cor: "Azul" }, valorUnitario: 90 };
    const apron = await create({
      nome: "Jaleco",
      precoCusto: 40,
      valorUnitario: 80,
      precoVendaAtacado: 70,
      variations: { a: blue },
    });
    const [{ id = "" }] = Object.values(apron.variations!);
    // Names the variation both by itself and through its parent, so it would be raised twice if it
    // were not recognised. The maisUma lets the same percentage pass again further down.
    const reprice = (reprecificacao: object) =>
      change({
        filtro: { ids: [id, apron.id] },
        reprecificacao: { recalcularPrecos: true, ...reprecificacao },
        maisUma: true,
      });
    await reprice({ reajusteCustoPercentual: 10 });
    // Each price has risen by a tenth once: 80 to 88, 70 to 77, and the variation's own 90 to 99.
    expect([get(apron.id).valorUnitario, get(apron.id).precoVendaAtacado, get(id).valorUnitario]).toEqual([88, 77, 99]);
    // The mask limits the change to the cost, and the variation has a cost of its own from here
    // on.
    await call("PUT", "/produtos", { id, produto: { precoCusto: 48.37 }, updateMask: { paths: ["precoCusto"] } });
    await reprice({ reajusteCustoPercentual: 10 });
    // Each goes on from its own cost: 44 * 1.1 = 48.4 and 48.37 * 1.1 = 53.21.
    expect([get(apron.id).precoCusto, get(id).precoCusto]).toEqual([48.4, 53.21]);
    // Taking off 100 % would leave a cost of 0.
    expect(await outcome(reprice({ reajusteCustoPercentual: -100 }))).toMatch(/sem custo/);
    // A margin of 100 % on the sale leaves no share for the cost, and the division by 1 - 1 would
    // have no result.
    expect(await outcome(reprice({ margemSobreVenda: 100 }))).toMatch(/menor que 100%/);
  });

  it("by a percentage ask for a right and leave a price", async () => {
    // Relies on the tea from the test above, found here in small letters. Taking off 100 % is
    // refused, so the price is still there for the next call.
    const body = { descricao: "chá", tipo_preco_alterar: "avista", percentual: -100 };
    expect(await outcome(call("POST", "/altera_preco", body))).toMatch(/sem preço/);
    expect(await call("POST", "/altera_preco", { ...body, percentual: 10 })).toMatchObject({
      sucesso: true,
      quantidadeAlterada: 1,
    });
    // A text that matches nothing is an error and not a success with 0 products.
    expect(await outcome(call("POST", "/altera_preco", { ...body, descricao: "não existe", percentual: 10 }))).toMatch(
      /Nenhum produto/,
    );
  });

  it("by a percentage reach the products that are called so, and no others that are found by the same word", async () => {
    // The first is written without its accent, and the second has the searched word only in its
    // aplicacao.
    const made = [
      await create({ nome: "Guarana 2 litros", valorUnitario: 10 }),
      await create({ nome: "Soda 2 litros", valorUnitario: 10, aplicacao: "Combina com guaraná" }),
    ];
    // Neither the order of the words nor the accent matters, but each word has to be in the name.
    await call("POST", "/altera_preco", { descricao: "litros guaraná", tipo_preco_alterar: "avista", percentual: 10 });
    expect(made.map(({ id }) => get(id).valorUnitario)).toEqual([11, 10]);
  });

  it("by a percentage reach the categories within the chosen one, and no others", async () => {
    const make = async (nome: string, parentId = "") =>
      (await call<{ categoria: CategoriaJson }>("POST", "/categorias", { categoria: { nome, parentId } })).categoria
        .id!;
    const drinks = await make("Adega");
    // One product in the chosen category, one in a category within it, and one in a category
    // beside it.
    const made = [];
    for (const categoriaId of [drinks, await make("Vinhos", drinks), await make("Taças")])
      made.push(await create({ nome: `De ${categoriaId}`, valorUnitario: 10, categoriaId }));
    await call("POST", "/altera_preco", { categoria: drinks, tipo_preco_alterar: "avista", percentual: 10 });
    // An unknown category has to reach no product. Were the condition dropped, the change would
    // hit the whole register.
    const gone = { categoria: "gone", tipo_preco_alterar: "avista", percentual: 10 };
    expect(await outcome(call("POST", "/altera_preco", gone))).toMatch(/Nenhum produto/);
    expect(made.map(({ id }) => get(id).valorUnitario)).toEqual([11, 11, 10]);
  });

  it("by a percentage ask first where a colleague has raised them by the same list", async () => {
    const made = [
      await create({ nome: "Caderno", valorUnitario: 14.9 }),
      await create({ nome: "Lápis", valorUnitario: 1.5 }),
    ];
    // Gives back the part of the outcome before the colon, which is "done" or the code of the
    // refusal, together with the prices as they are stored afterwards.
    const raise = async (percentual: number, more = {}) => {
      const body = { ids: made.map(({ id }) => id), tipoPrecoAlterar: "todos", percentual, ...more };
      const [said] = (await outcome(call("POST", "/altera_preco", body))).split(":");
      return [said, ...made.map(({ id }) => get(id).valorUnitario)];
    };
    expect(await raise(8)).toEqual(["done", 16.09, 1.62]);
    // The same percentage once more is stopped, and no price has moved.
    expect(await raise(8)).toEqual(["PRECO_ALTERADO", 16.09, 1.62]);
    // Confirmed, it goes through and reckons from the rounded prices: 16.09 * 1.08 = 17.38 and
    // 1.62 * 1.08 = 1.75.
    expect(await raise(8, { maisUma: true })).toEqual(["done", 17.38, 1.75]);
    // Another percentage is a different change and needs no confirmation.
    expect(await raise(5)).toEqual(["done", 18.25, 1.84]);
    const { id } = await create({ nome: "Régua", valorUnitario: 5, precoCusto: 2 });
    const reprecificacao = { reajusteCustoPercentual: 8, recalcularPrecos: true };
    const reprice = () => outcome(change({ filtro: { ids: [id] }, reprecificacao }));
    expect(await reprice()).toBe("done");
    // Repricing by the cost asks in the same way, and its message tells the percentage, the day
    // and the time of the earlier change.
    expect(await reprice()).toMatch(/^PRECO_ALTERADO: .* 8% em \d\d\/\d\d, às \d\d:\d\d, e mudariam/);
    // 2 * 1.08 = 2.16: only the first of the two calls has counted.
    expect(get(id).precoCusto).toBe(2.16);
  });

  it("by a percentage reach only the products that were selected, with their variations, once", async () => {
    const apron = await create({
      nome: "Guarda-pó",
      valorUnitario: 80,
      variations: { a: { attributes: { Cor: "Azul" }, valorUnitario: 90 } },
    });
    // Its name begins like that of the apron, but it is not selected.
    const other = await create({ nome: "Guarda-chuva", valorUnitario: 50, precoVendaAprazo: 60 });
    const [{ id = "" }] = Object.values(apron.variations!);
    // One id is sent and 2 products change, as the variation comes along with its parent.
    expect(
      await call("POST", "/altera_preco", { ids: [apron.id], tipo_preco_alterar: "avista", percentual: 10 }),
    ).toMatchObject({ quantidadeAlterada: 2 });
    expect([apron.id, id, other.id].map((one) => get(one).valorUnitario)).toEqual([88, 99, 50]);
    await call("POST", "/altera_preco", { ids: [other.id], tipo_preco_alterar: "todos", percentual: 10 });
    expect(get(other.id)).toMatchObject({ valorUnitario: 55, precoVendaAprazo: 66 });
    // An unknown id is an error, as is an unknown name or category.
    expect(
      await outcome(call("POST", "/altera_preco", { ids: ["gone"], tipo_preco_alterar: "avista", percentual: 10 })),
    ).toMatch(/Nenhum produto/);
  });

  // Runs once with a clock that stands still and once with one that jumps a second at each look,
  // so the work is done in one go or in many turns. The answer must not depend on that.
  it.each([
    ["at once", 0],
    ["one after the other", 1000],
  ])("name each product that does not follow, wherever it stands, %s", async (_how, step) => {
    let now = 0;
    const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += step));
    const made = [];
    for (const nome of ["Azeite extra", "Azeite", "Azeite velho"]) made.push(await create({ nome, valorUnitario: 10 }));
    const [wrong, right, gone] = made;
    const products = context.records(ProdutoSchema);
    // Written past the rules, since a blank attribute would be refused on the normal way. The
    // product fails only once somebody tries to change it.
    products.update(wrong.id!, { ...wrong, variations: { a: { attributes: { Cor: " " } } } });
    // Deleted before the changes begin, so its id is still in the selection but leads to nothing.
    products.delete(gone.id!, false);
    const ids = made.map(({ id }) => id);
    // Two kinds of change over the same three products, which must report in the same way.
    const answers = [
      await call("POST", "/altera_preco", { ids, tipo_preco_alterar: "avista", percentual: 10 }),
      await change({ filtro: { ids }, unidade: "LT" }),
    ];
    const refusal = "Azeite extra: Preencha todos os atributos da variação.";
    // If the only selected product fails, the call itself fails with that reason, instead of
    // reporting 0 changes.
    expect(await outcome(change({ filtro: { ids: [wrong.id] }, unidade: "LT" }))).toContain(refusal);
    clock.mockRestore();
    for (const answer of answers)
      expect(answer).toMatchObject({
        quantidadeAlterada: 1,
        produtosSemAlteracao: [refusal, "Azeite velho não está mais no cadastro."],
      });
    // The product in the middle got both changes, although one before it and one after it could
    // not follow.
    expect([get(wrong.id), get(right.id)].map(({ valorUnitario, un }) => [valorUnitario, un])).toEqual([
      [10, "UN"],
      [11, "LT"],
    ]);
    // Cleared away so that the second round doesn't meet the products of the first.
    for (const { id } of [wrong, right]) products.delete(id!, true);
  });
});

it("two people who change one recipe or price table at once keep each his part", async () => {
  // Only the date is faked; timers go on as usual, so awaiting still works.
  vi.useFakeTimers({ toFake: ["Date"] });
  const colleague = companies.system.users.get("filial.admin");
  // Gives the branch's administrator the same rights in the first company, so that two different
  // people can work on the same records there.
  companies.system.users.update(colleague.id!, {
    ...colleague,
    orgs: { ...colleague.orgs, emporio: companies.system.users.get("emporio.admin").orgs!.emporio },
  });
  const bia = companies.as("filial.admin", "emporio");
  // A second passes before each save, so no two of them carry the same time.
  const later = () => vi.setSystemTime(Date.now() + 1000);
  const [flour, salt] = [await create({ nome: "Farinha fina" }), await create({ nome: "Sal fino" })];
  const parts = [flour, salt].map(({ id, nome }) => ({ itemId: id, nome, quantidade: 1, valorUnitario: 3.33 }));
  const dough = await create({ nome: "Massa de torta", composto: true, composicao: parts });
  const { tabelaPreco: table } = await call<{ tabelaPreco: TabelaPrecoJson }>("POST", "/tabelas-preco", {
    tabelaPreco: { nome: "Padarias", aplicacao: "APLICACAO_MANUAL" },
  });
  // Both people start from the same reading: each sends both parts, but has changed the quantity
  // only at his own place. In the price table each sends just his own item.
  const save = async (who: typeof bia, at: number) => {
    later();
    // A form sends no cost that nobody typed.
    const composicao = dough.composicao!.map((part, place) => ({
      ...part,
      valorUnitario: undefined,
      quantidade: place === at ? 2.5 : 1,
    }));
    const produto = { ...dough, composicao };
    await companies.call(who, "PUT", "/produtos", { id: dough.id, produto, updateMask: { paths: ["composicao"] } });
    const itens = [{ id: parts[at].itemId, produtoId: parts[at].itemId, preco: 5 }];
    const tabelaPreco = { ...table, itens };
    await companies.call(who, "PUT", "/tabelas-preco", { id: table.id, tabelaPreco, updateMask: { paths: ["itens"] } });
  };
  // The second save still holds the old quantity of 1 for the part that the first has just
  // changed.
  await save(bia, 0);
  await save(context, 1);
  // Other programs send the whole record that they have read.
  const { produto: opened } = await call<{ produto: ProdutoJson }>("GET", `/produtos/${parts[0].itemId}`);
  later();
  // The colleague changes the cost after the product was opened and before it is written back.
  const paid = { id: opened.id, produto: { precoCusto: 7.3 }, updateMask: { paths: ["precoCusto"] } };
  await companies.call(bia, "PUT", "/produtos", paid);
  later();
  await call("PUT", "/produtos", { id: opened.id, produto: { ...opened, descricao: "Peneirada" } });
  // The whole record still held the old cost, but its sender had changed only the description.
  // Just that difference is taken over.
  expect(context.records(ProdutoSchema).get(opened.id!)).toMatchObject({ precoCusto: 7.3, descricao: "Peneirada" });
  const { etiqueta: label } = await call<{ etiqueta: EtiquetaJson }>("POST", "/etiquetas", {
    etiqueta: { nome: "Rolo", template: "<p>antes</p>" },
  });
  later();
  await companies.call(bia, "PUT", "/etiquetas", { id: label.id, etiqueta: { ...label, template: "<p>novo</p>" } });
  later();
  // From a list that was read before.
  await call("PUT", "/etiquetas", { id: label.id, etiqueta: { ...label, disponivel: true } });
  // The old list still had the former template. As it was not changed there, it doesn't count as a
  // wish to bring it back.
  expect(context.records(EtiquetaSchema).get(label.id!)).toMatchObject({ template: "<p>novo</p>", disponivel: true });
  const { variation: sizes } = await call<{ variation: VariationJson }>("POST", "/variations/create", {
    variation: { name: "Tamanhos", attributes: { Tamanho: { values: ["P"], order: 1 } } },
  });
  // Both add a size to the list as it first was, so neither knows of the other's.
  const withSize = (who: typeof bia, ...values: string[]) => {
    later();
    const variation = { ...sizes, attributes: { Tamanho: { values: ["P", ...values], order: 1 } } };
    return outcome(companies.call(who, "PUT", "/variations/update", { id: sizes.id, variation }));
  };
  expect([await withSize(bia, "M"), await withSize(context, "G")]).toEqual(["done", "done"]);
  // Both new sizes are there: the one of the later save directly after the shared P, then the one
  // of the earlier save.
  expect(context.records(VariationSchema).get(sizes.id!).attributes!.Tamanho!.values).toEqual(["P", "G", "M"]);
  vi.useRealTimers();
  // Each person's 2.5 has been kept, and the totals follow: 2.5 * 3.33 = 8.33. The unit cost was
  // not sent and comes from the stored recipe.
  expect(get(dough.id).composicao!.map(({ quantidade, total }) => [quantidade, total])).toEqual([
    [2.5, 8.33],
    [2.5, 8.33],
  ]);
  expect(context.records(TabelaPrecoSchema).get(table.id!).itens).toHaveLength(2);
});

it("a price table counts for the group that it names", async () => {
  const { fabricante } = await call<{ fabricante: { id: string } }>("POST", "/fabricantes/create", {
    fabricante: { nome: "Serra Azul" },
  });
  const coffee = await create({ nome: "Café torrado", valorUnitario: 32.9, fabricanteId: fabricante.id });
  // The table is tied to a group of customers, and its only item names a maker instead of a
  // product.
  await call("POST", "/tabelas-preco", {
    tabelaPreco: {
      nome: "Restaurantes",
      grupos: [{ grupoId: "bars" }],
      itens: [{ fabricanteId: fabricante.id, percentual: -8 }],
    },
  });
  const people = context.records(PersonSchema);
  const [bar, ana] = [people.create({ name: "Bar", grupoId: "bars" }), people.create({ name: "Ana" })];
  // Asks without a customer when no id is given, as at a sale where nobody is named.
  const price = async (clienteId = "") => {
    const { precos } = await call<{ precos: PrecoResolvidoJson[] }>("POST", "/tabelas-preco/resolve", {
      produtos: [{ produtoId: coffee.id }],
      clienteId,
    });
    return precos[0].preco;
  };
  // 8 % off 32.9 is 30.27 for the customer in the group. For anyone else no table applies, and the
  // answer is 0 rather than the normal price.
  expect([await price(bar.id), await price(ana.id), await price()]).toEqual([30.27, 0, 0]);
  // Asking for the customer alone finds the table through the group as well.
  expect(await call("POST", "/tabelas-preco/cliente", { clienteId: bar.id })).toMatchObject({
    tabelaNome: "Restaurantes",
  });
});

it("a maker's new name reaches its products, which it counts", async () => {
  const { fabricanteList } = await call<{ fabricanteList: { id: string; productsCount: number }[] }>(
    "POST",
    "/fabricantes/list",
    {},
  );
  // Counts on the maker and the single coffee that the test before this one has created.
  expect(fabricanteList[0].productsCount).toBe(1);
  await call("PUT", "/fabricantes/update", { id: fabricanteList[0].id, fabricante: { nome: "Serra Verde" } });
  // Searching by the new name shows that the product itself carries it, since the condition looks
  // at the name stored there.
  expect(await list({ fabricanteNome: "Serra Verde" })).toEqual(["Café torrado"]);
});
