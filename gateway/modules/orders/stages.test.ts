/*
 * Checks how stages and their automatic actions behave in a whole test company: documents are
 * created, moved, sold and cancelled through its API, and the outcome is read from their stage,
 * their history and the stored messages. The tests share one company and its pipelines and run in
 * order, so what one leaves behind is there for the next. Actions on entering a stage run after
 * the request that caused them, so `stagesAtRest` has to be awaited before their messages are
 * counted. Rules that count days are run by hand with a chosen time.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { AcompanhamentoSchema, type AcompanhamentoJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { defaultPipelines } from "./shared/defaultPipelines.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * Names the type only, which loads nothing by itself; `beforeAll` imports the module once the
 * company exists.
 */
let automation: typeof import("./stages.rules.ts");
const DAY = 86_400_000;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  automation = await import("./stages.rules.ts");
  ana = shop.as("loja.admin");
  ana.records(ProdutoSchema).create({ nome: "Café", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "cafe");
  // The pipelines keep their fixed ids, by which the tests find them and their stages, such as
  // "pipeline-pedidos" and "ped-pronto".
  for (const pipeline of defaultPipelines) ana.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
});
afterAll(() => shop.close());

/**
 * Fields in `more` replace the default ones whole: a `pessoa` with just a name and a phone leaves
 * the customer without the e-mail address.
 */
const order = async (more: PedidoJson = {}) => {
  const pedido = {
    tipo: "ped",
    pessoa: { nome: "Rita", email: "rita@x.example" },
    produtos: [{ produtoId: "cafe", quantidade: 1 }],
    ...more,
  };
  return (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido.id!;
};
const read = async (id: string) => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido;
const move = (id: string, to: object) => shop.call<PedidoJson>(ana, "POST", `/pedidos/${id}/acompanhamento`, to);
/**
 * The mask names the fields to change, so a pipeline saved with `etapas` alone keeps its name. The
 * list stands for all stages, which is why callers send the unchanged ones along too.
 */
const save = async (id: string, acompanhamento: AcompanhamentoJson, paths: string[]) =>
  (
    await shop.call<{ acompanhamento: AcompanhamentoJson }>(ana, "PUT", `/acompanhamentos/${id}`, {
      id,
      acompanhamento,
      updateMask: { paths },
    })
  ).acompanhamento;
/**
 * Counts messages of every channel. A notice without an address is noted in the document's history
 * and adds nothing here.
 */
const messagesOf = (id: string) => ana.records(MessageSchema).count({ match: { documentId: id } });

it("stages get ids of their own, and open documents show a stage as it is called now", async () => {
  const id = await order();
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  // The renamed stage is sent with its id, the added one without, so the latter has to be given
  // one. The order was created before the renaming and must show the new name nevertheless.
  const changed = await save(
    "pipeline-pedidos",
    { etapas: [{ ...etapas[0], name: "Na fila" }, ...etapas.slice(1), { name: "Conferido", active: true }] },
    ["etapas"],
  );
  expect(changed.name).toBe("Pedidos");
  expect(changed.etapas!.at(-1)!.id).toBeTruthy();
  expect((await read(id)).acompanhamento!.name).toBe("Na fila");
  expect(await outcome(save("pipeline-pedidos", { etapas: [{ name: " " }] }, ["etapas"]))).toMatch(
    "Dê um nome a cada etapa",
  );
});

it("a delivered document knows when, and one that comes back was not delivered; a quote's stage is none for an order", async () => {
  const id = await order();
  expect((await move(id, { code: "ENTREGUE" })).dataHoraEntrega).toBeTruthy();
  expect((await read(id)).acompanhamento!.id).toBe("ped-entregue");
  expect((await move(id, { acompanhamentoId: "ped-separacao" })).dataHoraEntrega).toBeUndefined();
  // The stage exists, but in the pipeline of quotes, so for an order it is refused like one that
  // was removed.
  expect(await outcome(move(id, { acompanhamentoId: "orc-enviado" }))).toMatch("não existe mais");
});

it("a code leads to the stage of the document's own pipeline", async () => {
  // Two pipelines now have a stage with the code ENTREGUE; the name "Retirado" tells which of them
  // was taken. This pipeline stays, and the test of the reset relies on finding it.
  const { acompanhamento } = await shop.call<{ acompanhamento: AcompanhamentoJson }>(ana, "POST", "/acompanhamentos", {
    acompanhamento: {
      name: "Óculos",
      type: "ORDER",
      active: true,
      etapas: [
        { name: "Montagem", active: true },
        { name: "Retirado", code: "ENTREGUE", active: true },
      ],
    },
  });
  const id = await order();
  await move(id, { acompanhamentoId: acompanhamento.etapas![0].id });
  await move(id, { code: "ENTREGUE" });
  expect((await read(id)).acompanhamento!.name).toBe("Retirado");
});

it("a copied pipeline has stages of its own, also where its automations lead", async () => {
  const { id: _, etapas = [], ...original } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const [first, second, ...others] = etapas;
  // The rule leads to the second stage of the original. Ending in "No forno" shows that the copy's
  // rule was pointed at the copy's own stage.
  const passesOn = { trigger: "ON_ENTER", actions: [{ type: "MOVE", stageId: second!.id }] };
  const { acompanhamento } = await shop.call<{ acompanhamento: AcompanhamentoJson }>(ana, "POST", "/acompanhamentos", {
    acompanhamento: {
      ...original,
      name: "Encomendas",
      etapas: [{ ...first, regras: [passesOn] }, { ...second, name: "No forno" }, ...others],
    },
  });
  const id = await order();
  await move(id, { acompanhamentoId: acompanhamento.etapas![0]!.id });
  await automation.stagesAtRest();
  expect((await read(id)).acompanhamento!.name).toBe("No forno");
  // Removed again, as the test of the reset compares the full list of pipelines.
  ana.records(AcompanhamentoSchema).remove(acompanhamento.id!);
});

it("on entering, a stage tells the customer once and passes the document on; circles end", async () => {
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  // Rita has an e-mail address but no phone, so one channel gives a message and the other a note
  // in the history. The failed notice does not stop the next action, and the order still moves on
  // to "ped-rota".
  const tells = {
    trigger: "ON_ENTER",
    actions: [
      { type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL", "CHANNEL_WHATSAPP"] },
      { type: "MOVE", stageId: "ped-rota" },
    ],
  };
  const goesBack = { trigger: "ON_ENTER", actions: [{ type: "MOVE", stageId: "ped-pronto" }] };
  // Stages that are not named get an empty list, which also clears the rules saved for them
  // earlier.
  const withRules = (rules: Record<string, object>) =>
    etapas.map((stage) => ({ ...stage, regras: rules[stage.id!] ? [rules[stage.id!]] : [] }));
  await save("pipeline-pedidos", { etapas: withRules({ "ped-pronto": tells }) }, ["etapas"]);
  const id = await order();
  await move(id, { acompanhamentoId: "ped-pronto" });
  await automation.stagesAtRest();
  const moved = await read(id);
  expect([moved.acompanhamento!.id, messagesOf(id)]).toEqual(["ped-rota", 1]);
  expect(moved.events!.map(({ description }) => description)).toContain(
    "O aviso da etapa não foi enviado: o cliente está sem telefone",
  );
  // The two stages now send the order to each other. Each automatic arrival within ten seconds of
  // the last one raises the order's step count, and above 20 the actions are no longer run.
  await save(
    "pipeline-pedidos",
    {
      etapas: withRules({
        "ped-pronto": { ...goesBack, actions: [{ type: "MOVE", stageId: "ped-rota" }] },
        "ped-rota": goesBack,
      }),
    },
    ["etapas"],
  );
  const dizzy = await order();
  await move(dizzy, { acompanhamentoId: "ped-pronto" });
  await automation.stagesAtRest();
  // Some 20 automatic moves are let through before the limit ends the circle, so the history stays
  // below 40 entries; without the limit `stagesAtRest` would not resolve.
  expect((await read(dizzy)).events!.length).toBeLessThan(40);
});

it("calls nobody to fetch what he has given back", async () => {
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const actions = [{ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL"] }];
  const regras = [{ trigger: "DAYS_IN_STAGE", days: 1, actions }];
  const withRules = etapas.map((stage) => ({ ...stage, regras: stage.id === "ped-pronto" ? regras : [] }));
  await save("pipeline-pedidos", { etapas: withRules }, ["etapas"]);
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "pix");
  const post = <T>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
  const [kept, back] = [await order(), await order()];
  // Both orders are paid and wait in the same stage, so that the return of goods is the one
  // difference between them.
  for (const id of [kept, back]) {
    await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "pix", valorPago: 10 }] });
    await move(id, { acompanhamentoId: "ped-pronto" });
  }
  const itens = [{ vendaItemId: (await read(back)).produtos![0]!.id, quantidade: 1 }];
  const { devolucao } = await post<{ devolucao: { id: string } }>("/devolucao/gera-from-pedido", {
    pedidoId: back,
    itens,
  });
  await post(`/devolucao/${devolucao.id}/finaliza`, { devolverComoPagou: true });
  // The first run merely notes the day for a rule it has not seen before. The run a day later
  // looks at documents that entered their stage one day earlier, finds both orders, and leaves out
  // the customer who has returned everything.
  for (const day of [0, 1]) await automation.runTimedRules(ana, new Date().setHours(10) + day * DAY);
  expect([messagesOf(kept), messagesOf(back)]).toEqual([1, 0]);
});

it("tells the seller of a notice that did not go out because the company's phone was away", async () => {
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const actions = [{ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_WHATSAPP"] }];
  const regras = [{ trigger: "ON_ENTER", actions }];
  const withRules = etapas.map((stage) => ({ ...stage, regras: stage.id === "ped-pronto" ? regras : [] }));
  await save("pipeline-pedidos", { etapas: withRules }, ["etapas"]);
  // Counts the notices to the seller in the whole inbox, not those of the new order alone. The
  // order has a phone and no e-mail address, so WhatsApp is its one way to the customer.
  const told = async () => {
    const id = await order({ pessoa: { nome: "Rita", telefone: "31991110001" } });
    await move(id, { acompanhamentoId: "ped-pronto" });
    await automation.stagesAtRest();
    return inboxOf(ana, "loja.admin").filter(({ title }) => title?.endsWith("o aviso para Rita não saiu")).length;
  };
  // Without any WhatsApp account the seller hears nothing; an account that exists but is
  // disconnected brings the notice.
  expect(await told()).toBe(0);
  const status = "INTEGRATION_STATUS_DISCONNECTED" as const;
  ana.records(IntegrationSchema).create({ name: "Balcão", channel: "CHANNEL_WHATSAPP", status });
  expect(await told()).toBe(1);
  await save("pipeline-pedidos", { etapas }, ["etapas"]);
});

it("a customer hears once of a stage that his order had left by mistake, and again when it was really away", async () => {
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const actions = [{ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL"] }];
  const regras = [{ trigger: "ON_ENTER", actions }];
  const withRules = etapas.map((stage) => ({ ...stage, regras: stage.id === "ped-pronto" ? regras : [] }));
  await save("pipeline-pedidos", { etapas: withRules }, ["etapas"]);
  const id = await order();
  const visit = async (acompanhamentoId: string) => {
    await move(id, { acompanhamentoId });
    await automation.stagesAtRest();
  };
  // The order is away for a moment only, below the ten minutes that count as a slip, so the second
  // arrival sends nothing.
  for (const stage of ["ped-pronto", "ped-rota", "ped-pronto"]) await visit(stage);
  expect(messagesOf(id)).toBe(1);
  await visit("ped-rota");
  // Just the date is faked, so timers go on working while actions are awaited. One hour lies
  // between leaving the stage and coming back, more than the ten minutes of a slip, and the
  // customer is told again.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3_600_000 });
  await visit("ped-pronto");
  vi.useRealTimers();
  expect(messagesOf(id)).toBe(2);
  await save("pipeline-pedidos", { etapas: etapas.map((stage) => ({ ...stage, regras: [] })) }, ["etapas"]);
});

it("the first stage tells of a document with its first item, and nobody hears of a cancelled one", async () => {
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const actions = [{ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL"] }];
  const regras = [{ trigger: "ON_ENTER", actions }];
  // Every stage gets the rule, so the first one has it as well, and a message from any later stage
  // would be noticed too.
  await save("pipeline-pedidos", { etapas: etapas.map((stage) => ({ ...stage, regras })) }, ["etapas"]);
  const id = await order({ produtos: [] });
  // Waits for the running actions before counting; counting first could miss a message still on
  // its way.
  const sent = async () => (await automation.stagesAtRest(), messagesOf(id));
  expect(await sent()).toBe(0);
  const enter = (productId: string) =>
    shop.call(ana, "POST", `/pedidos/${id}/produtos`, { productId, product: { produtoId: "cafe" } });
  await enter("1");
  expect(await sent()).toBe(1);
  // The order is empty for a moment. Its next item does not count as a new arrival, so the number
  // of messages stays at 1.
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/1`);
  await enter("2");
  await shop.call(ana, "POST", `/pedidos/${id}/cancel`, { reason: "Desistiu" });
  expect(await outcome(move(id, { acompanhamentoId: "ped-pronto" }))).toMatch("foi cancelado");
  expect(await sent()).toBe(1);
  await save("pipeline-pedidos", { etapas: etapas.map((stage) => ({ ...stage, regras: [] })) }, ["etapas"]);
});

// Each entry is the day, the hour of the run and the number of messages expected by then. With
// 10:00 and two days, the run on day 0 notes the rule, day 1 looks at documents of the day before
// the order, day 2 at 9 is too early, and day 2 at 10 finds the order of day 0. The run at 11 is
// skipped as that day is done.
it.each([
  [
    "at its time",
    "10:00",
    [
      [0, 11, 0],
      [1, 11, 0],
      [2, 9, 0],
      [2, 10, 1],
      [2, 11, 1],
      [3, 11, 1],
    ],
  ],
  // The shop closes at six.
  [
    "on a later morning, if the system is always off by then",
    "19:00",
    [0, 0, 0, 1, 1, 1].map((sent, day) => [day, 11, sent]),
  ],
] as const)(
  "after some days a rule acts %s, once for each document, and never for the time before it was made",
  async (_, sendAtTime, expected) => {
    const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-os");
    // The rule is sent without an id. Runs are remembered by rule id, so each case must start with
    // a rule that has not run yet.
    const regras = [
      {
        trigger: "DAYS_IN_STAGE",
        days: 2,
        sendAtTime,
        actions: [{ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL"] }],
      },
    ];
    const servicos = [{ servicoNome: "Revisão", valorUnitario: 50, quantidade: 1 }];
    const id = await order({ tipo: "os", produtos: [], servicos });
    // Only the first stage gets the rule, since that is where the new document stands.
    await save("pipeline-os", { etapas: etapas.map((stage, index) => (index ? stage : { ...stage, regras })) }, [
      "etapas",
    ]);
    const at = (day: number, hour: number) => new Date(new Date().setHours(hour, 0, 0, 0)).getTime() + day * DAY;
    // With 19:00 and runs at 11, day 0 stores the day before. On day 1 a whole day was missed, so
    // the rule runs in the morning, but for documents older than this one. Day 2 waits for 19:00
    // again. Day 3 makes up for two days, covering arrivals on days 0 and 1, and sends the
    // message.
    for (const [day, hour, sent] of expected as readonly (readonly [number, number, number])[]) {
      await automation.runTimedRules(ana, at(day, hour));
      expect(messagesOf(id), `day ${day}, ${hour} h`).toBe(sent);
    }
  },
);

it("a document that may not be passed on says why, and the next ones are looked after", async () => {
  const { etapas = [] } = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const rule = (action: object) => [{ trigger: "DAYS_IN_STAGE", days: 1, sendAtTime: "10:00", actions: [action] }];
  // The stage "gone" does not exist, so the move is refused, while the rule of the other stage has
  // to do its work in the same run.
  const rules: Record<string, object[]> = {
    "ped-separacao": rule({ type: "MOVE", stageId: "gone" }),
    "ped-pronto": rule({ type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL"] }),
  };
  const [stuck, ready] = [await order(), await order()];
  await move(stuck, { acompanhamentoId: "ped-separacao" });
  await move(ready, { acompanhamentoId: "ped-pronto" });
  const stored = ana.records(AcompanhamentoSchema).get("pipeline-pedidos");
  const withRules = etapas.map((stage) => ({ ...stage, regras: rules[stage.id!] ?? [] }));
  // Stored directly, with the stage's id as the id of its rule, because the last run and the marks
  // in the history are kept by rule id.
  ana.records(AcompanhamentoSchema).update(stored.id!, {
    ...stored,
    etapas: withRules.map((stage) => ({ ...stage, regras: stage.regras.map((entry) => ({ id: stage.id, ...entry })) })),
  });
  const at = (day: number) => new Date(new Date().setHours(11, 0, 0, 0)).getTime() + day * DAY;
  // Day 0 notes the rules, day 1 runs them, and the second run on day 1 must add neither another
  // note nor another message.
  for (const day of [0, 1, 1]) await automation.runTimedRules(ana, at(day));
  const told = (await read(stuck)).events!.filter(({ description }) => description?.includes("não mudou a etapa"));
  expect([told.length, messagesOf(ready)]).toEqual([1, 1]);
  ana.records(AcompanhamentoSchema).update(stored.id!, { ...stored, etapas });
});

it("going back to the system's pipelines keeps ids and the company's own pipelines", async () => {
  await shop.call(ana, "DELETE", "/acompanhamentos/pipeline-orcamentos", {});
  // Created before the reset, so its stage must still be found by id afterwards.
  const id = await order();
  const { acompanhamentoList = [] } = await shop.call<{ acompanhamentoList: AcompanhamentoJson[] }>(
    ana,
    "POST",
    "/acompanhamentos/reset-defaults",
    {},
  );
  // Sorting goes by character code, which puts "Óculos" after "Pedidos". The deleted pipeline of
  // quotes is back, and the company's own one was kept.
  expect(acompanhamentoList.map(({ name }) => name).toSorted()).toEqual([
    "Ordens de serviço",
    "Orçamentos",
    "Pedidos",
    "Óculos",
  ]);
  // The first test had renamed this stage to "Na fila"; the reset brings back the name under the
  // same id.
  expect((await read(id)).acompanhamento).toMatchObject({ id: "ped-novo", name: "Novo" });
});

it("whoever has bought is not asked days later about the quote, whether the company has a stage for sold ones or not", async () => {
  const stored = ana.records(AcompanhamentoSchema).get("pipeline-orcamentos");
  const ask = { type: "NOTIFY", message: "vendas.pedido.pronto", channels: ["CHANNEL_EMAIL"] };
  const at = (day: number) => new Date(new Date().setHours(11, 0, 0, 0)).getTime() + day * DAY;
  const messages: number[][] = [];
  for (const sold of ["APROVADO", ""]) {
    // The id differs between the rounds. With the same one, the second round would find day 1
    // already noted as done and would ask nobody.
    const regras = [{ id: `ask ${sold}`, trigger: "DAYS_IN_STAGE", days: 1, sendAtTime: "10:00", actions: [ask] }];
    // An empty array drops the stage for sold quotes from the list in the second round. The bought
    // quote then cannot move there, and must be passed over because it is sold.
    const etapas = stored.etapas!.flatMap((stage) => {
      if (stage.id === "orc-aprovado") return sold ? stage : [];
      return stage.id === "orc-elaboracao" ? { ...stage, regras } : stage;
    });
    ana.records(AcompanhamentoSchema).update(stored.id!, { ...stored, etapas } as AcompanhamentoJson);
    const [bought, open] = [await order({ tipo: "orc" }), await order({ tipo: "orc" })];
    const type = "TIPO_MOVIMENTACAO_PEDIDO";
    await shop.call(ana, "POST", `/pedidos/${bought}/generate-from-orcamento`, { type });
    expect((await read(bought)).acompanhamento?.code ?? "").toBe(sold);
    for (const day of [0, 1]) await automation.runTimedRules(ana, at(day));
    messages.push([messagesOf(bought), messagesOf(open)]);
  }
  expect(messages).toEqual([
    [0, 1],
    [0, 1],
  ]);
});

it("a quote whose sale was cancelled is back in the stage from which it was sold, and its customer is not told again", async () => {
  const stored = ana.records(AcompanhamentoSchema).get("pipeline-orcamentos");
  const tell = { type: "NOTIFY", message: "vendas.orcamento.enviado", channels: ["CHANNEL_EMAIL"] };
  const etapas = stored.etapas!.map((stage) =>
    stage.id === "orc-enviado" ? { ...stage, regras: [{ id: "tell", trigger: "ON_ENTER", actions: [tell] }] } : stage,
  );
  // The test before left this pipeline without its stage for sold quotes. The default one takes
  // the place of the stage now at index 3, and the sale below needs it to reach APROVADO.
  etapas.splice(3, 1, defaultPipelines.at(-1)!.etapas![3]!);
  ana.records(AcompanhamentoSchema).update(stored.id!, { ...stored, etapas } as AcompanhamentoJson);
  const id = await order({ tipo: "orc" });
  await move(id, { acompanhamentoId: "orc-enviado" });
  await automation.stagesAtRest();
  const sold = await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${id}/generate-from-orcamento`, {
    type: "TIPO_MOVIMENTACAO_PEDIDO",
  });
  expect((await read(id)).acompanhamento!.code).toBe("APROVADO");
  // A day later the return no longer counts as a slip of ten minutes. What keeps the customer from
  // a second message is that the quote gets back its earlier time of entering, which is older than
  // that of the stage it leaves.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + DAY });
  await shop.call(ana, "POST", `/pedidos/${sold.pedido.id}/cancel`, { reason: "Desistiu" });
  await automation.stagesAtRest();
  vi.useRealTimers();
  expect(await read(id)).toMatchObject({ situacao: "PENDENTE", acompanhamento: { id: "orc-enviado" } });
  expect(messagesOf(id)).toBe(1);
});

it("a quote that was sold in two parts is back in its stage once both were cancelled", async () => {
  // Uses `id`, which is declared below, so it may be called only after the quote was created.
  const sell = () =>
    shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${id}/generate-from-orcamento`, {
      type: "TIPO_MOVIMENTACAO_PEDIDO",
    });
  const id = await order({ tipo: "orc", produtos: [{ produtoId: "cafe", quantidade: 2 }] });
  await move(id, { acompanhamentoId: "orc-enviado" });
  const { pedido: first } = await sell();
  const [line] = first.produtos!;
  // Lowers the first sale from 2 to 1, which leaves one piece of the quote for the second sale.
  await shop.call(ana, "PUT", `/pedidos/${first.id}/produtos/${line!.id}`, { product: { ...line, quantidade: 1 } });
  const { pedido: rest } = await sell();
  // The quote is open again after both cancellations, in the stage it had before the first sale
  // and not in that for sold quotes.
  for (const sale of [first, rest]) await shop.call(ana, "POST", `/pedidos/${sale.id}/cancel`, { reason: "Desistiu" });
  expect(await read(id)).toMatchObject({ situacao: "PENDENTE", acompanhamento: { id: "orc-enviado" } });
});
