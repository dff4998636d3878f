/** Whatever one user sends, everybody else is answered meanwhile: also in a company that has just begun. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { Context } from "./core/context.ts";
import { Readers } from "./core/readers.ts";
import { TooMuch } from "./core/store.ts";
import { playedKey } from "./modules/integrations/shared/playedProviders.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./core/testCompanies.ts";
import { longestTurn } from "./longestTurn.ts";

let companies: TestCompanies;
let readers: Readers;
let boss: Context;
let agent: Context;

beforeAll(async () => {
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  readers = new Readers(companies.store, { origin: "" });
  boss = companies.as("loja.admin");
  for (let number = 0; number < 60; number++)
    boss.records(ProdutoSchema).create({ nome: `Café torrado ${number}`, situacao: "ATIVO", valorUnitario: 30 });
  for (let number = 0; number < 250; number++) {
    const produtos = many(8, (place) => ({
      id: `${place}`,
      produtoId: "x",
      nome: `Café torrado ${place}`,
      quantidade: 1,
      obs: "Moído fino. ".repeat(30),
    }));
    boss
      .records(PedidoSchema)
      .create({ tipo: "ped", numero: number + 1, situacao: "FECHADO", pessoa: { nome: "Ana" }, produtos });
  }
  boss.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  boss.records(CreativeSchema).create({ name: "Oferta", templateType: "email", htmlContent: "<p>Oi</p>" }, "mailing");
  boss.records(SegmentSchema).create({ name: "Todos" }, "all");
  const { codigo } = await companies.call<{ codigo: string }>(boss, "POST", "/posto/pista/pareamento/inicia");
  const { token } = await companies.call<{ token: string }>(
    companies.system,
    "POST",
    "/posto/pista/pareamento/conclui",
    { codigo },
  );
  agent = new Context(companies.store, { token });
  await companies.call(boss, "POST", "/integrations", {
    integration: {
      service: "openai",
      authenticationType: "AUTHENTICATION_TYPE_BEARER",
      clientId: playedKey(companies.store, "openai"),
    },
  });
  // The first file that is drawn brings the thread and its libraries.
  await companies.call(boss, "POST", "/reports/generate", print({ content: [{ text: "a" }] }));
});
afterAll(async () => {
  await readers.close();
  companies.close();
});

const print = (template: object, data: object = {}) => ({
  format: "REPORT_FORMAT_PDF",
  data: JSON.stringify({ template, data }),
});
const many = <Item>(length: number, make: (place: number) => Item): Item[] =>
  Array.from({ length }, (_, place) => make(place));

const calls: [what: string, path: string, body: () => object, who?: () => Context][] = [
  [
    "a layout full of codes",
    "/reports/generate",
    () => print({ content: many(20, (place) => ({ qrcode: `https://x.example/${place}`.repeat(5) })) }),
  ],
  [
    "one long text to print",
    "/reports/generate",
    () => print({ content: [{ text: "{data.t}" }] }, { t: "ab ".repeat(60_000) }),
  ],
  [
    "thousands of tiny files",
    "/filemanager/batch",
    () => ({ files: many(1500, (place) => ({ fileName: `${place}.txt`, base64Content: "YQ==" })) }),
  ],
  [
    "a service with parts within parts",
    "/pedidos",
    () => {
      const parts = (composicao?: object[]) =>
        many(200, (place) => ({ itemId: `p${place}`, quantidade: 1, composicao }));
      return { pedido: { tipo: "os", servicos: [{ servicoNome: "Revisão", composicao: parts(parts()) }] } };
    },
  ],
  [
    "a note of hundreds of sales",
    "/pedidos/gera-nf",
    () => {
      const produtos = [{ id: "a", produtoId: "x", nome: "Café", quantidade: 1, valorUnitario: 30, valorTotal: 30 }];
      const sale = () => boss.records(PedidoSchema).create({ tipo: "ped", situacao: "PENDENTE", produtos }).id;
      return { ids: many(300, sale), tipo: "nfe", apenasGerar: true };
    },
  ],
  [
    "a customer's long list",
    "/pedidos/le-documento-ia",
    () => ({ texto: many(1000, (place) => `${place} x café torrado ${place} 32,90`).join("\n") }),
  ],
  [
    "an e-mail of nothing but blanks",
    "/messages",
    () => ({
      message: {
        channel: "CHANNEL_EMAIL",
        title: "x",
        participantIds: ["a@x.example"],
        content: "&#32;".repeat(160_000),
      },
    }),
  ],
  [
    "a mailing of links without an end",
    "/marketing/campaigns/preview",
    () => ({ creativeId: "mailing", segmentId: "all", htmlContent: "<a ".repeat(40_000) }),
  ],
  [
    "what the pumps have kept while the station was offline",
    "/posto/abastecimentos/recebe",
    () => ({
      marca: "X",
      abastecimentos: many(600, (place) => ({
        origemId: `f${attempts}-${place}`,
        numBico: 1,
        volume: 20,
        precoUnitario: 6,
        valorTotal: 120,
        dataHora: new Date().toISOString(),
      })),
    }),
    () => agent,
  ],
  [
    "card sales of a month",
    "/vendas-cartao/importa",
    () => ({
      arquivo: `Data;Valor bruto;Tipo;NSU\n${many(1500, (place) => `01/12/2026 10:00;${place + 1},00;Crédito;${attempts}${place}`).join("\n")}`,
      adquirenteNome: "Rede",
    }),
  ],
  [
    "a statement whose lines all name one movement",
    "/conciliacao/conciliar",
    () => ({ itens: many(10_000, (place) => ({ lancamentoId: `l${place}`, movimentoCaixaId: "m" })) }),
  ],
  [
    "how often each value of a column occurs, asked again and again",
    "/filters/facets",
    () => ({ module: "produto", facetFields: many(9900, () => "nome") }),
  ],
  [
    "sales of any of many goods, by their names",
    "/pedidos/list",
    () => ({
      types: ["ped"],
      filter: {
        main: "a",
        orConditions: many(190, (place) => ({
          fieldName: "produtos[*].nome",
          operator: "CONTAINS",
          value: `zz${place}`,
        })),
      },
    }),
  ],
  [
    "sales without any of many goods",
    "/pedidos/list",
    () => ({
      types: ["ped"],
      filter: {
        main: "a",
        conditions: many(190, (place) => ({
          fieldName: "produtos[*].nome",
          operator: "CONTAINS",
          value: `zz${place}`,
          not: true,
        })),
      },
    }),
  ],
  [
    "empty rows within rows",
    "/pedidos/send-payment-link",
    () => ({ pedidos: many(10_000, () => ({ produtos: many(50, () => ({})) })) }),
  ],
  [
    "the offers for thousands of items",
    "/descontos/elegivel",
    () => {
      const itens = many(200, (place) => ({ itemId: `${place}`, tipoItem: "TIPO_ITEM_PRODUTO" }) as const);
      for (let number = 0; number < 25; number++)
        boss
          .records(DescontoSchema)
          .create({ nome: `Oferta ${number}`, itens: itens.map((one) => ({ ...one, descontoPercentual: 1 })) });
      return {
        criterio: {
          itens: many(10_000, (place) => ({
            id: `${place % 200}`,
            tipoItem: "TIPO_ITEM_PRODUTO",
            quantidade: 1,
            valor: 30,
          })),
        },
      };
    },
  ],
  [
    "a hundred long messages",
    "/messages/send",
    () => ({
      messages: many(100, (place) => ({
        channel: "CHANNEL_EMAIL",
        title: "Oi",
        content: "Olá ".repeat(3700),
        participantIds: [`z${place}@x.example`],
      })),
    }),
  ],
  [
    "a technician's many commissions, of which an advance comes off",
    "/contas/faturamento-conjunto",
    () => {
      const [createdAt, pessoaId] = [new Date().toISOString(), "ze"];
      const moved = { source: "EXTRATO", tipoPagamento: "PIX", createdAt } as const;
      const bill = { tipo: "pag", situacao: "PENDENTE", origem: "COMISSAO", valor: 20, pessoaId, createdAt } as const;
      return boss.transaction(() => {
        many(3000, () => boss.records(MovimentoCaixaSchema).create({ ...moved, valor: 90 }));
        boss.records(MovimentoCaixaSchema).create({ ...moved, valor: -300, descricao: "Vale Zé", pessoaId });
        const ids = many(300, () => boss.records(ContasSchema).create({ ...bill, pessoaNome: "Zé Braga" }).id);
        return { ids, formaPagamentoId: "cash", tipo: "pag" };
      });
    },
  ],
  [
    "thousands of debts that are received together",
    "/contas/faturamento-conjunto",
    () => {
      const debt = { tipo: "rec", situacao: "PENDENTE", valor: 90, vencimento: new Date().toISOString() } as const;
      const spent = {
        source: "MANUAL",
        tipoPagamento: "DINHEIRO",
        valor: -5,
        createdAt: new Date().toISOString(),
      } as const;
      boss.transaction(() => many(5000, () => boss.records(MovimentoCaixaSchema).create(spent)));
      const ids = boss.transaction(() => many(3000, () => boss.records(ContasSchema).create(debt).id));
      return { ids, formaPagamentoId: "cash" };
    },
  ],
  [
    "a list of 90,000 ids",
    "/tags/list",
    () => ({ ids: many(90_000, (place) => place.toString(16).padStart(24, "0")) }),
  ],
];

let attempts = 0;

// Among hundreds of other tests, the tidying of their memory may fall into one of the turns; so may a slow moment of the machine.
it.each(calls)("nobody waits for %s", { retry: 8 }, async (_, path, body, who = () => boss) => {
  attempts++;
  const given = body();
  let answer = "";
  const longest = await longestTurn(async () => {
    answer = await outcome(companies.call(who(), "POST", path, given));
  });
  expect(answer).toMatch(/^done$|^MESMO_DINHEIRO|mais de \d+ itens|no máximo 500 componentes|linhas demais/);
  expect(longest).toBeLessThan(200);
});

it("a page of few records that are large is read aside", () => {
  const produtos = many(1000, () => ({ nome: "Café", obs: "x".repeat(500) }));
  for (let number = 0; number < 5; number++) boss.records(NfeSchema).create({ tipo: "nfce", produtos });
  expect(() => companies.store.sparing(() => boss.records(NfeSchema).list({ limit: 50 }))).toThrow(TooMuch);
});

it("lists can be read after a record that is somewhat larger than usual", () => {
  const notes = boss.records(NfeSchema);
  const { id = "" } = notes.create({ tipo: "nfe", numero: 77, obs: "x".repeat(3333) });
  const read = () => [notes.get(id), ...notes.list({ match: { numero: 77 } })];
  expect(companies.store.sparing(read)).toHaveLength(2);
});

it("a clinic changes its hours without working out each day of its patients again and again", async () => {
  const availability = [
    { dayOfWeek: "DAY_OF_WEEK_MONDAY", startTime: "08:00", endTime: "20:00", active: true },
  ] as const;
  const { id = "" } = boss
    .records(ScheduleSchema)
    .create({ name: "Clínica", active: true, availability: [...availability] });
  const week = { scheduleId: id, seriesScheduleId: id, recurrenceRule: "FREQ=WEEKLY" };
  const times = { startTime: "2025-01-06T13:00:00Z", endTime: "2025-01-06T13:30:00Z" };
  for (let number = 0; number < 150; number++) boss.records(EventSchema).create({ title: "Sessão", ...week, ...times });
  const schedule = { availability: [{ ...availability[0], startTime: "08:30" }] };
  const change = () =>
    companies.call(boss, "PUT", `/schedules/${id}`, { schedule, updateMask: { paths: ["availability"] } });
  expect(await longestTurn(change)).toBeLessThan(200);
});
