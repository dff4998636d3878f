/** What the gateway answers to signed-in people who ask for what is not theirs, or for far too much. */
import { ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { zipSync } from "fflate";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { DataSourceSchema } from "#schema/datasource/datasource_pb.js";
import { FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { OrgGroupSchema, type GetOrgGroupResponseJson } from "#schema/org/org_group_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson, type VariationEntryJson } from "#schema/produto/produto_pb.js";
import type { ImportResponseJson } from "#schema/produto/service_pb.js";
import type { ListReportResponseJson } from "#schema/report/report_pb.js";
import { ReportSubscriptionSchema, type CreateReportSubscriptionResponseJson } from "#schema/report/subscription_pb.js";
import { TagSchema, type TagJson } from "#schema/tag/tag_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { effort } from "../src/core/services/effort.ts";
import { memberOf } from "./core/access/companies.ts";
import { Context } from "./core/context.ts";
import { Refusal } from "./core/errors.ts";
import { defineEvent, events, inboxOf, notify, notifyKeeper } from "./core/notifications.ts";
import { permissionCatalog } from "./core/permissions.ts";
import type { Json, JsonObject } from "./core/protoJson.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./core/testCompanies.ts";
import { knownPerson } from "./modules/ai/shared/documents.ts";
import { valuesFor } from "./modules/signatures/texts.ts";
import { keyFor } from "./modules/transport/testing.ts";

/** CNPJ of a company that others try to take over. */
const CNPJ = "12345678000195";
let companies: TestCompanies;
let boss: Context;
const call: TestCompanies["call"] = (...given) => companies.call(...given);

/** A user of the shop with these permissions only. */
function someone(name: string, ...permissions: string[]): Context {
  const { system, as } = companies;
  const group = system.records(UserGroupSchema, "loja").create({
    name,
    permissions: Object.fromEntries(permissions.map((key) => [key, {}])) as UserGroupJson["permissions"],
  });
  const id = `loja.${name}`;
  system.users.create(
    {
      name,
      email: `${name}@x.example`,
      username: id,
      defaultOrgId: "loja",
      orgs: { loja: { ...memberOf("loja", "sales"), groupId: group.id, groupName: name } },
    },
    id,
  );
  return as(id);
}

beforeAll(async () => {
  companies = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "alvo", name: "Alvo", cpfCnpj: CNPJ },
  ]);
  boss = companies.as("loja.admin");
});
afterAll(() => companies.close());

describe("bin, restore and history", () => {
  const inBin = async (context: Context, module: string) =>
    (await call<{ deletedList: { id: string }[] }>(context, "POST", "/audit/deleted", { module })).deletedList.map(
      ({ id }) => id,
    );

  it("bring back what is one's own, or what one has the right to, and nothing else", async () => {
    const [ana, bia, keeper] = [
      someone("ana"),
      someone("bia"),
      someone("arquivista", "sistema.arquivo.exclui", "sistema.arquivo.consulta"),
    ];
    const file = { fileName: "salarios.txt", restricted: true, base64Content: Buffer.from("5.000").toString("base64") };
    const { id = "" } = (await call<{ file: FileJson }>(ana, "POST", "/filemanager", { file })).file;
    expect(await outcome(call(bia, "POST", "/audit/list", { module: "filemanager", recordId: id }))).toContain(
      "NOT_FOUND",
    );
    await call(ana, "DELETE", `/filemanager/${id}`);
    expect([
      await inBin(bia, "filemanager"),
      await inBin(ana, "filemanager"),
      await inBin(keeper, "filemanager"),
    ]).toEqual([[], [id], [id]]);
    expect(await outcome(call(bia, "POST", "/audit/restore", { module: "filemanager", recordId: id }))).toContain(
      "NOT_FOUND",
    );
    await call(ana, "POST", "/audit/restore", { module: "filemanager", recordId: id });
    expect(ana.records(FileSchema).get(id).name).toBe("salarios.txt");

    const schedule = ana
      .records(ReportSubscriptionSchema)
      .create({ userId: ana.user.id, reportName: "Vendas", email: "ana@x.example" });
    ana.records(ReportSubscriptionSchema).hide(schedule.id!);
    expect([await inBin(bia, "report-subscriptions"), await inBin(ana, "report-subscriptions")]).toEqual([
      [],
      [schedule.id],
    ]);
    expect(
      await outcome(call(bia, "POST", "/audit/restore", { module: "report-subscriptions", recordId: schedule.id })),
    ).toContain("NOT_FOUND");
  });

  it("are closed to whoever has no right, in every register whose rules don't say what is his", async () => {
    const { registers } = await import("./core/schema.ts");
    const { isGuarded } = await import("./core/guards.ts");
    const nobody = someone("ninguem");
    const open: string[] = [];
    for (const {
      record,
      names: [module],
    } of registers.values()) {
      if (!isGuarded(record) && !(await outcome(inBin(nobody, module!))).startsWith("PERMISSION_DENIED"))
        open.push(module!);
    }
    expect(open).toEqual([]);
  });

  it("follow the permission of an ordinary register", async () => {
    const clerk = someone("balcao", "cadastros.tag.consulta", "cadastros.tag.exclui");
    const tag = boss.records(TagSchema).create({ name: "VIP", type: "PERSON" });
    boss.records(TagSchema).hide(tag.id!);
    expect(await inBin(clerk, "tags")).toEqual([tag.id]);
    await call(clerk, "POST", "/audit/restore", { module: "tags", recordId: tag.id });
    expect(boss.records(TagSchema).find(tag.id!)?.name).toBe("VIP");
    expect(await outcome(call(clerk, "POST", "/audit/list", { module: "reports", recordId: "x" }))).toContain(
      "PERMISSION_DENIED",
    );
  });

  it("leave out the files of records that one may not open", async () => {
    const [seller, visitor] = [
      someone("vendedora", "cadastros.tag.consulta", "cadastros.tag.altera"),
      someone("visita"),
    ];
    const tag = boss.records(TagSchema).create({ name: "Obras", type: "PERSON" });
    const { id = "" } = boss
      .records(FileSchema)
      .create({ name: "contrato.pdf", ownerResource: "tags", ownerId: tag.id, restricted: true });
    const list = async (context: Context) =>
      (await call<{ fileList: FileJson[] }>(context, "POST", "/filemanager/list", { fileIds: [tag.id] })).fileList
        .length;
    expect([await list(seller), await list(visitor)]).toEqual([1, 0]);
    boss.records(FileSchema).hide(id);
    expect([await inBin(seller, "filemanager"), await inBin(visitor, "filemanager")]).toEqual([[id], []]);
  });
});

it("tells nothing of a prescription by filters, orders and counts to whoever may not read it", async () => {
  const [seller, optician] = [
    someone("vende", "vendas.pedido.consulta"),
    someone("otica", "vendas.pedido.consulta", "vendas.otica.consulta"),
  ];
  boss.records(PedidoSchema).create({
    tipo: "ped",
    situacao: "FECHADO",
    otica: { receita: { tipo: "LONGE", medicoNome: "Dra. Lia" } },
  } as PedidoJson);
  const ask = (context: Context) => [
    call(context, "POST", "/filters/facets", { module: "pedido", facetFields: ["otica.receita.medicoNome"] }),
    call(context, "POST", "/filters/facets", {
      module: "pedido",
      filter: { conditions: [{ fieldName: "otica.receita.medicoNome", value: "Dra. Lia" }] },
    }),
    call(context, "POST", "/pedidos/list", {
      filter: { orConditions: [{ fieldName: "otica.receita.medicoNome", value: "Dra. Lia" }] },
    }),
    call(context, "POST", "/pedidos/list", { filter: { orderBy: [{ fieldName: "otica.receita.medicoNome" }] } }),
  ];
  expect(await Promise.all(ask(optician).map(outcome))).toEqual(Array(4).fill("done"));
  const refusal =
    'INVALID_ARGUMENT: Não é possível filtrar nem ordenar por "otica.receita.medicoNome": este cadastro não tem o campo "otica.receita.medicoNome".';
  expect(await Promise.all(ask(seller).map(outcome))).toEqual(Array(4).fill(refusal));
  const report = async (context: Context) =>
    (await call<{ reportData: { data: string } }>(context, "POST", "/reports/data", { datasource: "vendas" }))
      .reportData.data;
  expect([(await report(optician)).includes('"otica"'), (await report(seller)).includes('"otica"')]).toEqual([
    true,
    false,
  ]);
});

describe("a filter beyond all measure", () => {
  const list = (filter: FilterJson) => call<{ tagList: TagJson[] }>(boss, "POST", "/tags/list", { filter });

  it.each([
    ["words", { main: Array.from({ length: 1200 }, (_, i) => `palavra${i}`).join(" ") }, "até 50 palavras"],
    [
      "conditions",
      { conditions: Array.from({ length: 20_000 }, () => ({ fieldName: "name", value: "a" })) },
      "até 200 condições",
    ],
    [
      "days",
      {
        conditions: [
          { fieldName: "fields.createdAt", operator: "IN", value: Array(2000).fill("2026-01-01").join(",") },
        ],
      },
      "até 200 valores",
    ],
  ] satisfies [string, FilterJson, string][])("is refused in words: %s", async (_, filter, reason) => {
    expect(await outcome(list(filter))).toContain(reason);
  });

  it("passes where it says the same again and again, or names many records", async () => {
    const { id } = boss.records(TagSchema).create({ name: "Azul", type: "PERSON" });
    const names = Array.from({ length: 40_000 }, (_, i) => `n${i}`);
    for (const filter of [
      { main: "azul ".repeat(1200) },
      { conditions: [{ fieldName: "name", operator: "IN", value: [...names, "azul"].join(",") }] },
    ] as FilterJson[]) {
      expect((await list(filter)).tagList.map((tag) => tag.id)).toEqual([id]);
    }
  });
});

/** Careless entries in a form. */
const entries = [
  { number: 1, text: "1", time: "2026-12-24T10:00:00Z" },
  { number: -1, text: "-1", time: "0001-01-01T00:00:00Z" },
  { number: 2_000_000_000, text: "2026-13-45", time: "9999-12-31T23:59:59Z" },
];

/** A request with the same entry in every member. */
function filled({ fields }: DescMessage, entry: (typeof entries)[number], depth = 3): JsonObject {
  const one = ({ name, enum: choices, message, scalar }: DescField): Json => {
    if (choices) return (choices.values[1] ?? choices.values[0]).name;
    if (message?.typeName === "google.protobuf.Timestamp") return entry.time;
    if (message)
      return depth && !message.typeName.startsWith("google.") && message.typeName !== "metadata.Filter"
        ? filled(message, entry, depth - 1)
        : {};
    if (scalar === ScalarType.BOOL) return name !== "hard";
    return scalar === ScalarType.STRING || scalar === ScalarType.BYTES ? entry.text : entry.number;
  };
  return Object.fromEntries(
    fields.map((field) => [
      field.jsonName,
      field.fieldKind === "list" ? [one(field)] : field.fieldKind === "map" ? {} : one(field),
    ]),
  );
}

const emptied = ({ fields }: DescMessage): JsonObject =>
  Object.fromEntries(
    fields.flatMap(({ jsonName, fieldKind }) =>
      fieldKind === "list" ? [[jsonName, []]] : fieldKind === "message" || fieldKind === "map" ? [[jsonName, {}]] : [],
    ),
  );

it("no call ends in a fault of the gateway's own, whether it says nothing, half of what it should, or everything at once", async () => {
  const { services, routeOf } = await import("./core/schema.ts");
  const { pathRules } = await import("./core/rules.ts");
  const caller = new Context(companies.store, { ...companies.as("alvo.admin").caller, token: "x" });
  const calls = services
    .flatMap((service) => service.methods)
    .flatMap((method) =>
      [{}, emptied(method.input), ...entries.map((entry) => filled(method.input, entry))].map((body) => ({
        ...routeOf(method),
        body,
      })),
    );
  const faults: string[] = [];
  for (const { verb, path, body } of [...calls, ...pathRules.map((rule) => ({ ...rule, body: {} }))]) {
    try {
      await call(caller, verb, path.replaceAll(/\{\w+\}/g, "x"), body);
    } catch (error) {
      if (!(error instanceof Refusal))
        faults.push(`${verb} ${path} ${JSON.stringify(body).slice(0, 300)}: ${String(error)}`);
    }
  }
  expect(faults).toEqual([]);
});

describe("one request that stops everybody else", () => {
  const hundred = [...Array(100).keys()];
  const lists = { a: hundred, b: hundred, c: hundred, d: hundred };
  const generate = (template: unknown, org: object = lists) =>
    ["/reports/generate", { data: JSON.stringify({ org, template }) }] as const;
  const xml = "<a>".repeat(100_000) + "</a>".repeat(100_000);

  it("files of notes are looked at before they are unpacked, and in one pass", async () => {
    const take = (file: Uint8Array | string, extensao: string) =>
      call<{ mensagens: string[] }>(boss, "POST", "/nfse/importa-xml", {
        arquivoBase64: Buffer.from(file).toString("base64"),
        extensao,
      });
    const large = zipSync({ "nota.xml": new Uint8Array(6 * 1024 * 1024) });
    expect(await outcome(take(large, "zip"))).toContain("nota.xml do ZIP passa do limite");
    // With a slow pattern this would take hours.
    expect((await take("<NFSe >".repeat(600_000), "xml")).mensagens).toEqual([expect.stringContaining("XML")]);
  });

  it("a record that is named again and again counts once", async () => {
    const { produto } = await call<{ produto: ProdutoJson }>(boss, "POST", "/produtos", { produto: { nome: "Balde" } });
    await call(boss, "POST", "/produtos/ajusta-estoque", { ajusteEstoque: [{ produtoId: produto.id, quantidade: 5 }] });
    const answer = await call<{ movimentoList: object[] }>(boss, "POST", "/produtos/get-movimento-estoque", {
      produtoIds: Array(3000).fill(produto.id),
    });
    expect(answer.movimentoList).toHaveLength(1);
  });

  it.each([
    [
      "lists inside each other",
      ...generate("<p>{#org.a}{#org.b}{#org.c}{#org.d}x{/org.d}{/org.c}{/org.b}{/org.a}"),
      "repete demais",
    ],
    [
      "the same in blocks",
      ...generate({
        content: [
          {
            each: "org.a",
            content: [
              { each: "org.b", content: [{ each: "org.c", content: [{ each: "org.d", content: [{ text: "x" }] }] }] },
            ],
          },
        ],
      }),
      "repete demais",
    ],
    [
      "a long text again and again",
      ...generate(`<p>{#org.a}{#org.b}${"x".repeat(200_000)}{/org.b}{/org.a}`),
      "repete demais",
    ],
    ["sections without an end", ...generate(`<p>${"{#a}".repeat(100_000)}`), "done"],
    [
      "sections that are too deep",
      ...generate(
        `<p>${hundred.map((i) => `{#a${i}}`).join("")}${hundred
          .toReversed()
          .map((i) => `{/a${i}}`)
          .join("")}`,
      ),
      "uma dentro da outra",
    ],
    [
      "a query of nothing but beginnings",
      "/datasources/SOURCE/query",
      { query: `select ${"/* ".repeat(300_000)}` },
      "done",
    ],
    [
      "a legal text of tags without an end",
      "/legaldocs/text/import",
      { content: "<a <head ".repeat(20_000), html: true },
      "done",
    ],
    [
      "a table that is one long line",
      "/pessoas/import",
      { fileString: "{{a ".repeat(500_000) },
      "A primeira linha do arquivo",
    ],
    [
      "elements inside each other",
      "/nfe-entrada/importa-xml",
      { file: Buffer.from(xml).toString("base64"), extensao: "xml" },
      "elementos demais",
    ],
  ] as const)("is refused at once, or answered: %s", async (_, path, body, answer) => {
    const source = boss.records(DataSourceSchema).create({ name: "Vendas", type: "DATA_SOURCE_TYPE_DATABASE" });
    const ask = async () =>
      expect(await outcome(call(boss, "POST", path.replace("SOURCE", source.id!), body))).toContain(answer);
    expect(await effort(ask)).toBeLessThan(100);
  });
});

it("a text of many pages is soon on paper", async () => {
  const data = JSON.stringify({ template: { content: [{ text: "{data.t}" }] }, data: { t: "ab ".repeat(60_000) } });
  const print = async () =>
    expect(await outcome(call(boss, "POST", "/reports/generate", { format: "REPORT_FORMAT_PDF", data }))).toBe("done");
  expect(await effort(print)).toBeLessThan(500);
});

describe("stock without the right to it", () => {
  const clerks = () => [
    "estoque.produto.cria",
    "estoque.produto.altera",
    "estoque.produto.consulta",
    "estoque.variacao.consulta",
    "estoque.produto.importacao",
  ];
  const entry = (Cor: string, more: VariationEntryJson = {}): VariationEntryJson => ({
    attributes: { Cor },
    active: true,
    ...more,
  });
  const save = async (context: Context, produto: ProdutoJson) =>
    (
      await call<{ produto: ProdutoJson }>(context, "PUT", "/produtos", {
        id: produto.id,
        produto,
        updateMask: { paths: ["variations"] },
      })
    ).produto;
  const stockOf = (id = "") => boss.records(ProdutoSchema).get(id).quantidadeEstoqueTotal;

  it("is not moved through the variations of a product", async () => {
    const clerk = someone("repositor", ...clerks());
    const sandal = (
      await call<{ produto: ProdutoJson }>(boss, "POST", "/produtos", {
        produto: { nome: "Sandália", variations: { a: entry("Natural", { quantity: 6 }) } },
      })
    ).produto;
    const [[key, child]] = Object.entries(sandal.variations!);
    const withQuantity = (quantity: number): ProdutoJson => ({
      ...sandal,
      variations: { [key]: { ...child, quantity } },
    });
    expect(await outcome(save(clerk, withQuantity(3)))).toContain("Ver e ajustar o estoque");
    expect(
      await outcome(
        save(clerk, { ...sandal, variations: { ...sandal.variations, b: entry("Preto", { quantity: 9 }) } }),
      ),
    ).toContain("PERMISSION_DENIED");
    expect(stockOf(sandal.id)).toBe(6);
    // The quantity that is there is no count.
    expect((await save(clerk, withQuantity(6))).variations![key]!.quantity).toBe(6);
    await save(boss, withQuantity(3));
    expect(stockOf(sandal.id)).toBe(3);
  });

  it("is left alone by an import, which names the lines and takes the rest of them", async () => {
    const clerk = someone("planilha", ...clerks());
    const file = { fileString: "Nome;Estoque;Preço à vista\nGarrafa;17;30", overwriteIfExists: true };
    await call(boss, "POST", "/produtos/import", file);
    const { id } = boss.records(ProdutoSchema).first({ match: { nome: "Garrafa" } })!;
    const answer = await call<ImportResponseJson>(clerk, "POST", "/produtos/import", {
      ...file,
      fileString: file.fileString.replace("17;30", "14;35"),
    });
    expect(answer).toMatchObject({
      updated: 1,
      failed: 0,
      errorGroup: {
        errors: [{ product: "Linha 2 (Garrafa)", reason: expect.stringContaining("O estoque ficou em 17") }],
      },
    });
    expect(boss.records(ProdutoSchema).get(id!)).toMatchObject({ quantidadeEstoqueTotal: 17, valorUnitario: 35 });
  });
});

it("every member may know what his company shares with others, and no more", async () => {
  const { system } = companies;
  const group = system
    .records(OrgGroupSchema, "")
    .create({ name: "Rede", orgIds: ["loja", "filial"], sync: [{ collection: "ORG_GROUP_COLLECTION_PRODUTO" }] });
  system.orgs.update("loja", { ...system.orgs.get("loja"), groupId: group.id });
  const clerk = someone("balconista");
  const answer = await call<GetOrgGroupResponseJson>(clerk, "GET", "/org-group");
  expect([answer.group?.sync?.length, answer.group?.orgIds, answer.orgs]).toEqual([1, [], []]);
  expect(await outcome(call(clerk, "POST", "/org-group", { group: {} }))).toContain("PERMISSION_DENIED");
  system.orgs.update("loja", { ...system.orgs.get("loja"), groupId: "" });
});

describe("reports and files of others", () => {
  it("are offered to those alone who may open them", async () => {
    const analytic = async (context: Context) =>
      (await call<ListReportResponseJson>(context, "POST", "/reports/list", { analytic: true })).reportList!.map(
        ({ datasource }) => datasource,
      );
    const ofTitles = (names: (string | undefined)[]) =>
      new Set(names.filter((name) => /^contas(pagar|receber)$/.test(name ?? "")));
    expect([...ofTitles(await analytic(someone("vendas", "vendas.pedido.consulta")))]).toEqual([]);
    expect([...ofTitles(await analytic(someone("cobranca", "financeiro.contas_receber.consulta")))]).toEqual([
      "contasreceber",
    ]);
  });

  it("do not tell whether they exist", async () => {
    const { id } = boss
      .records(FileSchema)
      .create({ name: "contrato.pdf", path: "contrato", ownerResource: "pedidos", ownerId: "x" });
    const curious = someone("curioso");
    const answers = await Promise.all(
      [id, "0".repeat(24)].map((file) => outcome(call(curious, "GET", `/filemanager/${file}/record`))),
    );
    expect(answers[0]).toBe(answers[1]);
  });

  it("a schedule that is sent with a request id is answered, and made once", async () => {
    const caller = new Context(companies.store, { ...boss.caller, requestId: "agenda" });
    const schedule = { email: "dona@x.example", periodicidade: "PERIODICIDADE_DIARIA", hora: 8 };
    const reports = (await call<ListReportResponseJson>(boss, "POST", "/reports/list", { analytic: true })).reportList!;
    const { nome } = reports.find(({ datasource }) => datasource === "contasreceber")!;
    const make = () =>
      call<CreateReportSubscriptionResponseJson>(caller, "POST", "/report-subscriptions", {
        subscription: { ...schedule, reportName: nome },
      });
    const [one, two] = [await make(), await make()];
    expect(one.subscription?.id).toBe(two.subscription?.id);
  });
});

describe("a user without a single right", () => {
  const clara = { name: "Clara Dias", cpfCnpj: "52998224725", contacts: [{ id: "1", email: "clara@x.example" }] };
  let nobody: Context;
  let personId = "";
  beforeAll(() => {
    nobody = someone("semdireito");
    personId = boss.records(PersonSchema).create(clara).id!;
  });

  it("learns nothing of customers from documents that he writes himself", async () => {
    const texto = "Cliente: Clara Dias\n1 x balde 10,00";
    for (const path of ["/pedidos/le-documento-ia", "/contas/le-documento-ia"])
      expect(await outcome(call(nobody, "POST", path, { texto }))).toContain("PERMISSION_DENIED");
    const known = { nome: "Clara Dias", cpfCnpj: "", telefone: "", email: "" };
    const seller = someone("vendesemclientes", "vendas.pedido.cria");
    expect([boss, seller].map((context) => knownPerson(context, known)?.cpfCnpj)).toEqual([clara.cpfCnpj, undefined]);
    const lawyer = someone("textos", "vendas.textojuridico.consulta");
    const values = (context: Context) => valuesFor(context, { sourceType: "pessoa", recordId: personId });
    expect([boss, lawyer].map((context) => values(context)["pessoa.nome"])).toEqual([clara.name, undefined]);
  });

  it("writes to nobody in its name, and takes no tickets from its kitchen", async () => {
    const mail = { email: "cliente@x.example", subject: "Boleto", message: "Pague aqui", data: "{}", fileName: "x" };
    const waiter = someone("garcom", "vendas.pedido.consulta");
    expect([
      await outcome(call(nobody, "POST", "/reports/send-by-email", mail)),
      await outcome(call(waiter, "POST", "/producao/impressoes/x/assume")),
    ]).toEqual([expect.stringContaining("PERMISSION_DENIED"), expect.stringContaining("PERMISSION_DENIED")]);
  });

  it("opens no drive of the company", async () => {
    for (const path of ["list", "import"])
      expect(await outcome(call(nobody, "POST", `/integrations/drives/${path}`, { integrationId: "x" }))).toContain(
        "PERMISSION_DENIED",
      );
  });

  it("gets of open registers what forms need, and finds nothing else by filters", async () => {
    const agreement = { pessoaId: personId, pessoaNome: clara.name, ativo: true, limiteValorFatura: 5000 };
    boss.records(ConvenioSchema).create(agreement);
    boss.records(CarteiraSchema).create({ nome: "Banco", banco: "341", agencia: "1", conta: "777" });
    boss.records(PartnershipContactSchema).create({ partnershipId: "a", personId, personName: clara.name });
    boss.records(IntegrationSchema).create({
      name: "Mensagens",
      service: "whatsapp",
      connectionFieldValues: { whatsapp_phone: "31988887777", base_url: "https://x.example" },
      providerInfo: { provider: "PROVIDER_WHATSAPP", configWhatsapp: { sendDelayMinSeconds: 5 } },
    });
    const read = async (context: Context, path: string, filter: FilterJson = {}) =>
      JSON.stringify(await call(context, "POST", path, { filter }));
    const about = (value: string): FilterJson => ({ conditions: [{ fieldName: "pessoaId", value }] });
    expect(await outcome(read(nobody, "/convenios-frota/list"))).toContain("PERMISSION_DENIED");
    expect(await read(nobody, "/convenios-frota/list", about(personId))).toMatch(/"ativo":true(?!.*5000)/);
    expect(await read(nobody, "/carteiras/list")).toMatch(/"nome":"Banco"(?!.*777)/);
    expect(await read(nobody, "/convenios/contatos/list")).toMatch(new RegExp(`${personId}(?!.*Clara)`));
    expect(await read(nobody, "/integrations/list")).toMatch(/^(?!.*(x\.example|configWhatsapp|history)).*31988887777/);
    const byAccount: FilterJson = { conditions: [{ fieldName: "conta", value: "777" }] };
    expect(await outcome(read(nobody, "/carteiras/list", byAccount))).toContain("não tem o campo");
    for (const path of ["/convenios-frota/list", "/carteiras/list", "/convenios/contatos/list", "/integrations/list"])
      expect(await read(boss, path)).toMatch(/5000|777|Clara|configWhatsapp/);
  });

  it("is told of nothing that he may not read", () => {
    const event = defineEvent({
      key: "x.venda",
      name: "Venda",
      description: "",
      group: "sistema",
      permission: "vendas.pedido.consulta",
    });
    const seller = someone("ouve", "vendas.pedido.consulta");
    const notice = { event, title: "Clara comprou" };
    expect(notify(boss, notice, [nobody.user.id!, seller.user.id!])).toBe(1);
    notify(boss, notice);
    expect([nobody, seller].map((context) => inboxOf(context, context.user.id!).length)).toEqual([0, 2]);
    // After he has lost his permissions, those who have them are notified.
    notifyKeeper(boss, notice, nobody.user.id);
    notifyKeeper(boss, notice, boss.user.id);
    expect([nobody, seller].map((context) => inboxOf(context, context.user.id!).length)).toEqual([0, 3]);
  });

  it("hears of each event by a right that can be granted", () => {
    const known = new Set(permissionCatalog.map(({ code }) => code));
    const asked = [...events.values()].flatMap(({ permission = [] }) => permission);
    expect(asked.filter((key) => !known.has(key))).toEqual([]);
  });
});

describe("whoever types the CNPJ of another company", () => {
  it.each([
    ["fetches none of its purchases", "/nfe-entrada/consultar", {}],
    ["voids none of its numbers", "/inutilizacoes/envia", { inutilizacao: {} }],
    ["learns no protocol of its manifests", "/mdfe/recupera-protocolo", { chave: keyFor("58", 7, CNPJ) }],
    ["closes none of them", "/mdfe/encerrar", { chave: keyFor("58", 7, CNPJ), protocolo: "1".repeat(15) }],
  ])("%s without its certificate", async (_, path, body) => {
    boss.orgs.update("loja", { ...boss.orgs.get("loja"), cpfCnpj: CNPJ });
    expect(await outcome(call(boss, "POST", path, body))).toMatch(/não tem um certificado/);
  });

  it("waits until the maker has looked at it", async () => {
    const before = boss.orgs.get("loja");
    const change = (cpfCnpj: string, acceptsReview?: boolean) =>
      call(boss, "PUT", "/orgs", { org: { ...before, cpfCnpj }, acceptsReview });
    await change("11444777000161");
    expect(await outcome(call(boss, "POST", "/tags/list"))).toBe("done");
    // Mistyped, perhaps: nobody is locked out before the user has agreed.
    expect(await outcome(change(CNPJ))).toMatch(/já usa este CNPJ/);
    expect(await outcome(call(boss, "POST", "/config", { config: { nome: "Loja", cpfCnpj: CNPJ } }))).toMatch(
      /já usa este CNPJ/,
    );
    expect(await outcome(call(boss, "POST", "/tags/list"))).toBe("done");
    await change(CNPJ, true);
    expect(await outcome(call(boss, "POST", "/tags/list"))).toMatch(/em análise/);
    boss.orgs.update("loja", before);
  });
});
