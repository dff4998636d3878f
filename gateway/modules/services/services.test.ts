import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type AlteracoesConjuntasServicoResponseJson,
  type ImportServicoResponseJson,
  type ListServicoResponseJson,
  type ServicoJson,
  ServicoSchema,
} from "#schema/servico/servico_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;
const ids = Array.from({ length: 120 }, (_, index) => `s${index}`);

beforeAll(async () => {
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "revenda", name: "Revenda", revenda: {} },
  ]);
  ana = shop.as("loja.admin");
  for (const [index, id] of ids.entries()) {
    ana.records(ServicoSchema).create(
      {
        nome: `Reparo ${index}`,
        valorUnitario: 10,
        situacao: index % 2 ? "INATIVO" : "ATIVO",
        tributacao: { cnaeCodigo: "9511800" },
      },
      id,
    );
  }
});
afterAll(() => shop.close());

const list = async (body: object) =>
  (await shop.call<ListServicoResponseJson>(ana, "POST", "/servicos/list", body)).servicoList ?? [];

it("lists active services, and inactive ones to whoever names them", async () => {
  const count = async (body: object) => (await list(body)).length;
  expect(await count({ filter: { limit: 100 } })).toBe(60);
  expect(await count({ ids })).toBe(120);
  expect(await count({ ids: ["s1", "s2"], filter: { main: "Reparo 2" } })).toBe(1);
  expect(await count({ filter: { conditions: [{ fieldName: "situacao", value: "INATIVO" }] } })).toBe(60);
  expect(await count({ ignoreSituacaoPadrao: true })).toBe(120);
  expect((await list({ ids: ["s0"] }))[0]).toMatchObject({ valorVenda: 10 });
});

it("keeps what two people change in one service", async () => {
  const opened = ana.records(ServicoSchema).get("s0");
  const save = (changes: ServicoJson) =>
    shop.call(ana, "PUT", "/servicos", { id: "s0", servico: { ...opened, ...changes } });
  await new Promise((done) => setTimeout(done, 5));
  await save({ valorUnitario: 25, tributacao: { ...opened.tributacao, codigoNbs: "123456789" } });
  await save({ nome: "Troca de tela", tributacao: { ...opened.tributacao, cnaeCodigo: "9521500" } });
  expect(ana.records(ServicoSchema).get("s0")).toMatchObject({
    nome: "Troca de tela",
    valorUnitario: 25,
    tributacao: { cnaeCodigo: "9521500", codigoNbs: "123456789" },
  });
});

it("lets a code stand for one service, and twins from an earlier import be changed", async () => {
  const records = ana.records(ServicoSchema);
  const save = (id: string, changes: ServicoJson) =>
    outcome(shop.call(ana, "PUT", "/servicos", { id, servico: { ...records.get(id), ...changes } }));
  expect(await save("s2", { codigo: "TR-1" })).toBe("done");
  expect(await save("s4", { codigo: "tr-1 " })).toMatch(/SERVICO_JA_CADASTRADO.*já está em Reparo 2/);
  expect(await outcome(shop.call(ana, "POST", "/servicos", { servico: { nome: "Outro", codigo: "TR-1" } }))).toContain(
    "já está em Reparo 2",
  );
  records.update("s6", { ...records.get("s6"), codigo: "TR-1" });
  expect(await save("s6", { valorUnitario: 12 })).toBe("done");
});

it("makes no service part of itself, nor of what it contains", async () => {
  const contain = (id: string, itemId: string) =>
    outcome(
      shop.call(ana, "PUT", "/servicos", {
        id,
        servico: { composto: true, composicao: [{ id: "1", tipo: "SERVICO", itemId, quantidade: 1 }] },
        updateMask: { paths: ["composto", "composicao"] },
      }),
    );
  expect([await contain("s10", "s12"), await contain("s12", "s14")]).toEqual(["done", "done"]);
  for (const part of ["s14", "s12", "s10"]) expect(await contain("s14", part)).toContain("parte dele mesmo");
});

it("copies a service without offering the copy in the online store", async () => {
  const ecommerce = { slug: "polimento", availableOnline: true, displayOrder: 3 };
  ana.records(ServicoSchema).update("s8", { ...ana.records(ServicoSchema).get("s8"), ecommerce });
  const { servico } = await shop.call<{ servico: ServicoJson }>(ana, "POST", "/servicos/s8/clone");
  expect(servico).toMatchObject({ nome: "Reparo 8 (cópia)", ecommerce: { displayOrder: 3 } });
  expect([servico.ecommerce?.slug, servico.ecommerce?.availableOnline].some(Boolean)).toBe(false);
});

it("gives 60 services a taxation profile and leaves their CNAE", async () => {
  const profile = ana.records(TributacaoSchema).create({ nome: "Serviços 5%" });
  const change = (body: object) =>
    shop.call<AlteracoesConjuntasServicoResponseJson>(ana, "POST", "/servicos/alteracoes-conjuntas", body);
  const chosen = ids.slice(2, 62);
  expect(await change({ filtro: { ids: chosen }, tributacao: { id: profile.id } })).toMatchObject({
    quantidadeAlterada: 60,
  });
  const changed = (await list({ ids: chosen })).filter(
    ({ tributacao }) => tributacao?.tributacaoNome === "Serviços 5%" && tributacao.cnaeCodigo === "9511800",
  );
  expect(changed).toHaveLength(60);
  expect(await outcome(change({ filtro: { ids: chosen } }))).toMatch(/ao menos uma alteração/);

  const deleted = ana.records(ServicoSchema).create({ nome: "Solda antiga" });
  ana.records(ServicoSchema).delete(deleted.id!);
  expect(await change({ filtro: { ids: [ids[2], deleted.id] }, tributacao: { id: profile.id } })).toMatchObject({
    quantidadeAlterada: 1,
    status: "1 serviço alterado. Solda antiga não está mais no cadastro.",
  });
});

it("imports each service once", async () => {
  const send = async (more = {}) =>
    (
      await shop.call<ImportServicoResponseJson>(ana, "POST", "/servicos/importa", {
        servicos: [{ nome: "Polimento", codigo: "P1", valorUnitario: 80 }, { nome: " " }],
        ...more,
      })
    ).report;
  expect(await send({ validateOnly: true })).toMatchObject({
    createdCount: 1,
    failedCount: 1,
    validationErrors: ["Linha 2: Falta o nome."],
  });
  expect(await send()).toMatchObject({ createdCount: 1 });
  expect(await send()).toMatchObject({ createdCount: 0, unchangedCount: 1 });
  expect(
    await send({ updateIfExists: true, servicos: [{ nome: "Polimento", codigo: "p1", valorUnitario: 95 }] }),
  ).toMatchObject({ updatedCount: 1 });
  expect((await list({ filter: { main: "Polimento" } })).map(({ valorUnitario }) => valorUnitario)).toEqual([95]);
  const twins = [
    { nome: "Solda" },
    { nome: "solda ", valorUnitario: 9 },
    { nome: "Pintura", codigo: "T1" },
    { nome: "Pintura", codigo: "T2" },
    { nome: "Lixa", codigo: "t1" },
  ];
  for (const created of [3, 0]) {
    expect(await send({ servicos: twins })).toMatchObject({
      ...(created && { createdCount: created }),
      validationErrors: [
        "Linha 2 (solda ): O nome é o mesmo da linha 1; se forem dois serviços, dê um código a cada um.",
        "Linha 5 (Lixa): O código t1 já está na linha 3.",
      ],
    });
  }
});

it("sells the application's modules only where they are sold", async () => {
  const sync = (context: Context, atualizarPrecos = false) =>
    shop.call(context, "POST", "/servicos/sincroniza-modulos", { atualizarPrecos });
  expect(await outcome(sync(ana))).toMatch(/Somente a fabricante/);
  const reseller = shop.as("revenda.admin");
  await sync(reseller);
  const records = reseller.records(ServicoSchema);
  const count = records.count();
  const pdv = records.first({ match: { "module.slug": "pdv" } })!;
  records.update(pdv.id!, { ...pdv, valorUnitario: 1 });
  await sync(reseller);
  expect([records.count(), records.get(pdv.id!).valorUnitario]).toEqual([count, 1]);
  await sync(reseller, true);
  expect(records.get(pdv.id!).valorUnitario).toBe(pdv.valorUnitario);
});
