import "../../core/zone.ts";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { AnpJson } from "#schema/anp/anp_pb.js";
import type { CfopJson } from "#schema/cfop/cfop_pb.js";
import { CfopEntradaSchema } from "#schema/cfopentrada/cfopentrada_pb.js";
import type { NcmJson, SincronizaTabelaOficialResponseJson } from "#schema/ncm/ncm_pb.js";
import { EmitenteSchema } from "#schema/dfe/emitente_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { effort } from "../../../src/core/services/effort.ts";
import { readReport } from "../../../src/modules/tax/shared/importReport.ts";
import { Context } from "../../core/context.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { onlyMoves } from "./shared/noSales.ts";
import { codeId } from "./shared/standard.ts";
import { cfopTable, entryOperation } from "./shared/tables.ts";
import { profileOf, taxesFor } from "./shared/profiles.ts";
import { fillTables } from "./tables.rules.ts";
import "./ncm.rules.ts";
import "./tributacao.rules.ts";

const { findRoute } = await import("../../core/routes.ts");
let shops: TestCompanies;

beforeAll(async () => {
  const org = (id: string) => ({ id, name: id, orgCodinome: id, endUf: "MG" });
  shops = makeTestCompanies([org("loja"), org("outra")], findRoute);
  await fillTables(shops.store);
});
afterAll(() => shops.close());

const call = <T>(verb: string, path: string, body: object = {}, who = "loja") =>
  shops.call<T>(shops.as(`${who}.admin`), verb, path, body);
const cfops = async (filter: object, who?: string) =>
  (await call<{ cfopList: CfopJson[] }>("POST", "/cfops/list", { filter }, who)).cfopList;
const ncms = async (request: object, who?: string) =>
  (await call<{ ncmList: NcmJson[] }>("POST", "/ncm/list", request, who)).ncmList;

it("keeps the rates of two states that two people fill in side by side", async () => {
  const { tributacao } = await call<{ tributacao: TributacaoJson }>("POST", "/tributacoes", {
    tributacao: { nome: "Mercadoria", icmsPorUf: { MG: { aliquota: 18 } } },
  });
  for (const [uf, aliquota] of [
    ["AC", 11],
    ["AL", 9],
  ] as const) {
    await call("PUT", "/tributacoes", {
      id: tributacao.id,
      tributacao: { ...tributacao, icmsPorUf: { [uf]: { aliquota } } },
      updateMask: { paths: [`icmsPorUf.${uf}`, "icmsPorUf.MG"] },
    });
  }
  const { tributacaoList } = await call<{ tributacaoList: TributacaoJson[] }>("POST", "/tributacoes/list", {
    filter: { ids: [tributacao.id] },
  });
  expect(tributacaoList[0]!.icmsPorUf).toMatchObject({ AC: { aliquota: 11 }, AL: { aliquota: 9 } });
  expect(tributacaoList[0]!.icmsPorUf).not.toHaveProperty("MG");
});

it("knows notes that sell nothing by their operations", () => {
  const cases: [expected: boolean, ...cfops: string[]][] = [
    [true, "5910"],
    [true, "5915", "6152"],
    [false, "5102", "5910"],
    [false, "5922"],
    [false],
  ];
  for (const [expected, ...codes] of cases)
    expect(onlyMoves(shops.as("loja.admin"), { produtos: codes.map((cfop) => ({ cfop })) }), codes.join()).toBe(
      expected,
    );
});

describe("standard tables", () => {
  it("let a company change a row for itself, and give the standard back", async () => {
    const [standard] = await cfops({ ids: ["5102"] });
    expect(standard).toMatchObject({ codigo: "5102", tipoOperacao: "venda", validoNfce: true, padrao: true });
    await call("PUT", "/cfops", { id: standard!.id, cfop: { ...standard, descricao: "Venda da loja" } });
    expect((await cfops({ ids: ["5102"] }))[0]).toMatchObject({ descricao: "Venda da loja", padrao: false });
    expect((await cfops({ ids: ["5102"] }, "outra"))[0]).toEqual(standard);
    // The hidden standard row is not found by what it says.
    expect(
      await cfops({ conditions: [{ fieldName: "descricao", operator: "EQUALS", value: standard!.descricao }] }),
    ).toEqual([]);
    await call("DELETE", `/cfops/${standard!.id}`);
    expect((await cfops({ ids: ["5102"] }))[0]).toEqual(standard);
    expect(await outcome(call("DELETE", `/cfops/${standard!.id}`))).toContain("vem com o sistema");
  });

  it("book goods under no entry code that does not exist", async () => {
    const enter = (sufixoEntrada: string) =>
      outcome(call("POST", "/cfops-entrada", { cfopEntrada: { sufixo: "999", sufixoEntrada } }));
    expect(await enter("777")).toContain("Não existe CFOP de entrada que termine em 777");
    expect(await enter("102")).not.toContain("Não existe");
  });

  it("come in one order, page by page", async () => {
    await call("POST", "/cfops", { cfop: { codigo: "5999", descricao: "Própria" } });
    const codes = async (filter: object) => (await cfops(filter)).map(({ codigo }) => codigo);
    const all = await codes({});
    expect(all).toEqual(all.toSorted());
    expect(all).toContain("5999");
    expect(await codes({ limit: 50, page: 3 })).toEqual(all.slice(100, 150));
    expect(await codes({ orderBy: [{ fieldName: "codigo", direction: "DESC" }], limit: 10 })).toEqual(
      all.toReversed().slice(0, 10),
    );
    expect(await outcome(call("POST", "/cfops", { cfop: { codigo: "5999", descricao: "De novo" } }))).toContain(
      "já está na tabela",
    );
  });

  it("tell how purchases enter", () => {
    const context = new Context(shops.store, { orgId: "loja" });
    expect(entryOperation(context, "6405")).toEqual({ cfop: "2403", icmsCst: "60", icmsCsosn: "500" });
    expect(
      ["Uso e consumo", "Ativo imobilizado"].map((purpose) =>
        ["5102", "6405"].map((cfop) => entryOperation(context, cfop, purpose).cfop),
      ),
    ).toEqual([
      ["1556", "2407"],
      ["1551", "2406"],
    ]);
    expect(entryOperation(context, "5777").cfop).toBe("1777");
    expect(
      ["6101", "5102", "5405", "5949"].map(
        (cfop) => entryOperation(context, cfop, "Compra para industrialização").cfop,
      ),
    ).toEqual(["2101", "1101", "1401", "1949"]);
  });

  it("have a code for all that a supplier can send", () => {
    const context = new Context(shops.store, { orgId: "loja" });
    const codes = cfopTable(context)
      .list()
      .filter(({ padrao }) => padrao);
    // Without energy, transport, and what a company writes for itself.
    const sent = codes.filter(({ codigo = "" }) => /^[56](?!129|25|3|60|92[78])/.test(codigo));
    const purposes = ["Compra para revenda", "Compra para industrialização", "Uso e consumo", "Ativo imobilizado"];
    const known = new Set(codes.map(({ codigo }) => codigo));
    const unknown = sent.flatMap(({ codigo = "" }) =>
      purposes.flatMap((purpose) => {
        const { cfop } = entryOperation(context, codigo, purpose);
        return known.has(cfop) ? [] : `${codigo}: ${cfop}`;
      }),
    );
    expect(unknown).toEqual([]);
  });

  it("are corrected by a new version of the system, but for what the maker has changed", async () => {
    const { store } = shops;
    const table = new Context(store).records(CfopEntradaSchema, "");
    const [back, sale] = [codeId("556"), codeId("102")];
    store.put(CfopEntradaSchema.typeName, "", { id: back, data: { ...table.get(back), sufixoEntrada: "949" } });
    const before = table.get(sale);
    table.update(sale, { ...before, sufixoEntrada: "101" });
    store.put("gateway.FiscalTables", "", { id: CfopEntradaSchema.typeName, data: {} });
    await fillTables(store);
    expect([back, sale].map((id) => table.get(id).sufixoEntrada)).toEqual(["202", "101"]);
    table.update(sale, before);
  });

  it("answer operations that there are", async () => {
    const { cfopList } = await call<{ cfopList: CfopJson[] }>("GET", "/cfops/by-operacao/devolucao");
    expect(cfopList.map(({ codigo }) => codigo)).toContain("5202");
    expect(await outcome(call("GET", "/cfops/by-operacao/..%2Flist"))).toContain("Não existe a operação");
  });
});

it("a table of operations brings their kinds, by the words of the screen, and no others", async () => {
  const fileString = "CFOP;Descrição;Tipo Operação\n5901;Própria remessa;Remessa\n5902;Outra;qualquer";
  const { mensagem } = await call<{ mensagem: string }>("POST", "/cfops/importa-tabela", { fileString });
  expect(readReport(mensagem)).toMatchObject({ updated: 1, refused: [{ line: 3 }] });
  expect(await cfops({ ids: ["5901"] })).toMatchObject([{ tipoOperacao: "remessa" }]);
});

it("the table of fuels takes whole codes that it does not know, and keeps those of the company's products", async () => {
  const codes = async (main: string) =>
    (await call<{ anpList: AnpJson[] }>("POST", "/anp/list", { filter: { main } })).anpList.map(({ codigo }) => codigo);
  expect((await codes("diesel b s10")).toSorted()).toEqual(["820101033", "820101034"]);
  expect([await codes("999999"), await codes("999999999")]).toEqual([[], ["999999999"]]);
  expect(await codes("")).not.toContain("999999999");
  shops.as("loja.admin").records(ProdutoSchema).create({ nome: "Óleo 15W40", codigoAnp: "999999999" });
  expect(await codes("")).toContain("999999999");
  expect(await codes("820101034")).toEqual(["820101034"]);
});

describe("NCM from a file", () => {
  const lines = Array.from(
    { length: 10_500 },
    (_, index) => `${String(10_000_000 + index)};Café especial nº ${index};4,20;11,5`,
  );
  lines[4000] = "12AB;Sem código;1;1";

  it("takes 10,499 of 10,500 lines, names the other, and is searched at once", async () => {
    const text = ["Código;Descrição;Federal;Alíquota federal importados", ...lines].join("\n");
    const send = async () =>
      readReport((await call<{ result: string }>("POST", "/ncm/importa-tabela", { fileString: text })).result);
    const report = await send();
    expect(report).toMatchObject({ created: 10_499, updated: 0, refused: [{ line: 4002 }] });
    // A part whose answer was lost comes again.
    expect(await send()).toMatchObject({ created: 0, unchanged: 10_499 });

    await ncms({ filter: { main: "café", limit: 50 } });
    const search = async () => expect(await ncms({ filter: { main: "café", limit: 50 } })).toHaveLength(50);
    expect(await effort(search)).toBeLessThan(50);
    expect((await ncms({}, "outra")).some(({ codigo }) => codigo === "10000000")).toBe(false);
  });

  it("takes the rates of whole codes from the published table, and neither services nor exceptions", async () => {
    const fileString = [
      "codigo;ex;tipo;descricao;nacionalfederal;importadosfederal;estadual;municipal;vigenciainicio;vigenciafim",
      "22021000;;0;Águas;13.45;18.25;18.00;0.00;01/01/2027;31/07/2027",
      "22021000;01;0;Ex 01;33.45;38.25;18.00;0.00;01/01/2027;31/07/2027",
      "1401;;2;Lubrificação;13.45;15.45;0.00;3.00;01/01/2027;31/07/2027",
    ].join("\n");
    await call("POST", "/ncm/importa-ibpt", { fileString });
    const [water, ...others] = await ncms({ ids: ["22021000", "00001401"] });
    expect([water!.aliquotaFederal, others]).toEqual([13.45, []]);
  });

  it("marks revoked codes once, for everybody", async () => {
    const update = () => call<SincronizaTabelaOficialResponseJson>("POST", "/ncm/sincroniza");
    expect(await update()).toMatchObject({ cadastrados: 4, descontinuados: 1 });
    expect(await update()).toMatchObject({ cadastrados: 0, descontinuados: 0 });
    const [phone] = await ncms({ ids: ["85171231"] }, "outra");
    expect(phone).toMatchObject({ descontinuado: true, substitutos: [{ codigo: "85171300" }] });
  });
});

describe("taxation profiles", () => {
  const create = async (tributacao: TributacaoJson) =>
    (await call<{ tributacao: TributacaoJson }>("POST", "/tributacoes", { tributacao })).tributacao;

  it("show today's rates, whatever they were stored with", async () => {
    const profile = await create({ nome: "Tributada", classificacaoTributaria: "000001", cbsAliquota: 7 });
    expect(profile.icmsAliquota).toBe(18);
    expect(profile.cbsAliquota).not.toBe(7);
    expect(Object.keys(profile.icmsPorRegime!).sort()).toEqual(["INDIVIDUAL", "NORMAL", "SIMPLES"]);
  });

  it("stay while something points to them", async () => {
    const profile = await create({ nome: "Em uso" });
    const context = new Context(shops.store, { orgId: "loja" });
    const product = context.records(ProdutoSchema).create({ nome: "Café", tributacaoId: profile.id });
    const service = context.records(ServicoSchema).create({ nome: "Torra", tributacao: { tributacaoId: profile.id } });
    const issuer = context.records(EmitenteSchema).create({ razaoSocial: "Filial", tributacaoId: profile.id });
    expect(await outcome(call("DELETE", `/tributacoes/${profile.id}`))).toContain(
      'o produto "Café"; o serviço "Torra"; o emitente "Filial"',
    );
    context.records(ProdutoSchema).hide(product.id!);
    context.records(ServicoSchema).hide(service.id!);
    context.records(EmitenteSchema).hide(issuer.id!);
    await call("DELETE", `/tributacoes/${profile.id}`);
  });

  it("give way to no other one unseen, where a product came back after its own was deleted", async () => {
    const [own, usual] = [await create({ nome: "Própria" }), await create({ nome: "Da categoria" })];
    const context = new Context(shops.store, { orgId: "loja" });
    const { id: categoriaId } = context.records(CategoriaSchema).create({ nome: "Bebidas", tributacaoId: usual.id });
    const products = context.records(ProdutoSchema);
    const { id: produtoId = "" } = products.create({ nome: "Vinho", tributacaoId: own.id, categoriaId });
    products.hide(produtoId);
    await call("DELETE", `/tributacoes/${own.id}`);
    products.restore(produtoId);
    const taxes = taxesFor(context, { issuer: { uf: "MG", regime: "NORMAL" }, buyer: {}, date: "2026-05-01" });
    expect(taxes({ produtoId, quantidade: 1, valorUnitario: 10 }).faltas[0]).toContain(
      'A tributação do produto "Vinho" foi excluída',
    );
  });

  it("are those of the nearest category above, where a product's own has none", async () => {
    const [usual, drinks] = [await create({ nome: "Padrão" }), await create({ nome: "ICMS já retido" })];
    const context = new Context(shops.store, { orgId: "loja" });
    const { id = "" } = context.records(ConfigSchema).create({ nome: "Loja", dfe: { tributacaoId: usual.id } }, "loja");
    const categories = context.records(CategoriaSchema);
    const above = categories.create({ nome: "Refrigerados", tributacaoId: drinks.id });
    const { id: categoriaId } = categories.create({ nome: "Cervejas", parentId: above.id });
    expect([{ categoriaId }, {}].map((product) => profileOf(context, product)?.nome)).toEqual([
      "ICMS já retido",
      "Padrão",
    ]);
    context.records(ConfigSchema).remove(id);
  });

  it("are missed where a product has none", () => {
    const context = new Context(shops.store, { orgId: "loja" });
    const taxes = taxesFor(context, { issuer: { uf: "MG", regime: "NORMAL" }, buyer: {}, date: "2026-05-01" });
    expect(taxes({ produtoNome: "Queijo", quantidade: 1, valorUnitario: 10 }).faltas[0]).toContain('"Queijo"');
  });
});
