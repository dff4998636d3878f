/*
 * Runs title features against a whole test company through its routes: suggesting chart accounts
 * by words, person or AI, charging over WhatsApp with approved templates, and wording a charge by
 * its due date. All tests share one company and one admin context, so data stays from test to
 * test. The second test relies on the accounts and titles of the first, which makes their order
 * matter. The zone module is imported for its effects alone, and first so that it runs before the
 * other modules load.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { SugerePlanoContaIaResponseJson } from "#schema/contas/summaries_pb.js";
import type { SendPaymentLinkResponseJson } from "#schema/contas/operations_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { deleteAtMeta } from "../messages/shared/metaTemplates.ts";
import { followUp } from "../messages/shared/sending.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";
import { makeTitles } from "./shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * The description doubles as `origemId`, so titles with different descriptions come from different
 * origins. `more` comes last and can replace the default value of 10.
 */
const title = (tipo: "pag" | "rec", descricao: string, more: ContasJson = {}) =>
  makeTitles(ana, { tipo, origem: "ENTRADA", origemId: descricao }, [{ key: "1", descricao, valor: 10, ...more }])[0]!;

it("suggests accounts by what was classified before, and never one that groups others", async () => {
  const chart = ana.records(PlanoContaSchema);
  // The group gets no title suggested because its children name it as `parentId`.
  const group = chart.create({ codigo: "2", nome: "Despesas" }).id!;
  const [energy, rent] = ["Energia", "Aluguel"].map(
    (nome, index) => chart.create({ codigo: `2.0${index + 1}`, nome, parentId: group }).id!,
  );
  title("pag", "Conta de energia elétrica outubro", { planoContaId: energy, pessoaId: "cemig" });
  title("pag", "Aluguel da loja", { planoContaId: rent });
  // Classified under a group, so this title must not serve as an example for the similar one
  // below.
  title("pag", "Seguro contra incêndio", { planoContaId: group });
  // A receivable, which must not count as an example for the payable with the same words.
  title("rec", "Mensalidade do curso", { planoContaId: rent });
  const open = [
    title("pag", "Fatura de novembro", { pessoaId: "cemig" }),
    title("pag", "ALUGUEL LOJA"),
    title("pag", "Seguro contra incêndio 2"),
    title("pag", "Mensalidade do curso 2"),
  ];
  const ask = (ids: string[] = []) =>
    shop.call<SugerePlanoContaIaResponseJson>(ana, "POST", "/contas/sugere-plano-conta-ia", {
      listContasRequest: { tipo: "pag", ids },
    });
  const found = new Map((await ask()).sugestoes!.map(({ contaId, planoContaNome }) => [contaId, planoContaNome]));
  // "Fatura de novembro" shares no word with an earlier title but gets Energia by its person,
  // whose only classified title has it. "ALUGUEL LOJA" matches both words of "Aluguel da loja", as
  // "da" is too short to count. The last two stay in the answer with an empty name, so that the
  // user can still choose.
  expect(open.map(({ id }) => found.get(id))).toEqual(["Energia", "Aluguel", "", ""]);
  // With ids, just the selected title is looked at, not the other open ones.
  expect((await ask([open[1]!.id!])).sugestoes).toHaveLength(1);
});

it("takes the usual account for none, looks at chosen titles in any case, and asks an AI for what words don't tell", async () => {
  const chart = ana.records(PlanoContaSchema);
  const [other, phone] = ["Outros gastos", "Telefone"].map((nome) => chart.create({ nome, tipo: "D" }).id!);
  const configs = ana.records(ConfigSchema);
  const config = configs.find("loja") ?? configs.create({ ...newConfig(), nome: "Loja" }, "loja");
  // Sets the default account for payables. It has to be saved before the titles below are made,
  // since the first of them takes it.
  configs.update("loja", { ...config, vendas: { ...config.vendas, planoContaSaidaId: other } });
  const power = chart.first({ match: { nome: "Energia" } })!;
  // One title with the default account, one with an account that its words contradict, and one
  // whose account they confirm.
  const [mobile, rent, right] = [
    title("pag", "Telefonia celular"),
    title("pag", "Aluguel do depósito", { planoContaId: phone }),
    title("pag", "Energia do depósito", { planoContaId: power.id }),
  ];
  // The default counts as no choice by the user, so this title is still open to suggestions.
  expect(mobile.planoContaId).toBe(other);
  // `semPlanoConta` is sent as true on purpose: selected ids override it, or the two titles with
  // accounts would be missed. Sorting makes the comparison independent of the order of the answer.
  const ask = async () => {
    const { sugestoes = [] } = await shop.call<SugerePlanoContaIaResponseJson>(
      ana,
      "POST",
      "/contas/sugere-plano-conta-ia",
      { listContasRequest: { tipo: "pag", ids: [mobile, rent, right].map(({ id }) => id!), semPlanoConta: true } },
    );
    return sugestoes.map(({ descricao, planoContaNome }) => [descricao, planoContaNome]).toSorted();
  };
  // "Aluguel do depósito" shares one word with the account name Aluguel, which is all of that
  // name, so it is suggested instead of Telefone. "Energia do depósito" is left out because its
  // suggestion equals its account. "Telefonia" is not the same word as "Telefone", and without an
  // AI it stays empty.
  expect(await ask()).toEqual([
    ["Aluguel do depósito", "Aluguel"],
    ["Telefonia celular", ""],
  ]);
  const integration = {
    service: "openai",
    authenticationType: "AUTHENTICATION_TYPE_BEARER",
    clientId: playedKey(ana.store, "openai"),
  };
  await shop.call(ana, "POST", "/integrations", { integration });
  // Only the title that words left open changes, since the AI is not asked about the others.
  expect(await ask()).toEqual([
    ["Aluguel do depósito", "Aluguel"],
    ["Telefonia celular", "Telefone"],
  ]);
});

it("charges through the official WhatsApp with approved templates only, found by the name that Meta knows", async () => {
  const whatsappIntegrationId = ana
    .records(IntegrationSchema)
    .create({ name: "Oficial", channel: "CHANNEL_WHATSAPP_OFFICIAL", status: "INTEGRATION_STATUS_CONNECTED" }).id!;
  const { id } = title("rec", "Venda a prazo", { pessoaNome: "Rita" });
  const charge = (more = {}) =>
    outcome(
      shop.call(ana, "POST", "/contas/send-payment-link", {
        ids: [id],
        channel: "whatsapp",
        whatsappIntegrationId,
        destinatarios: [{ contaId: id, nome: "Rita", telefone: "31988887777" }],
        ...more,
      }),
    );
  // Without a template name the official channel refuses the charge.
  expect(await charge()).toContain("só envia modelos aprovados pela Meta");
  const template = {
    eventType: "financeiro.cobranca.link",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    content: "Pague: {{cobranca.link}}",
  } as const;
  // The same name is given to the template and to its `whatsappOfficial` part; the charges below
  // refer to it.
  const add = (name: string, status: string) =>
    ana
      .records(MessageTemplateSchema)
      .create({ ...template, name, whatsappOfficial: { name, language: "pt_BR", status } });
  add("espera", "PENDING");
  add("link", "APPROVED");
  expect(await charge({ whatsappTemplateName: "espera" })).toContain('"espera" não está aprovado');
  // Name and language must both fit: "link" is approved, but in pt_BR only.
  expect(await charge({ whatsappTemplateName: "link", whatsappTemplateLanguage: "en" })).toContain(
    '"link" não está aprovado',
  );
  expect(await charge({ whatsappTemplateName: "link", whatsappTemplateLanguage: "pt_BR" })).toBe("done");

  // The next one has to wait, and its template is deleted at Meta meanwhile.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2030-05-06T12:00:00Z") });
  // Only `Date` is faked, so real timers keep working for the awaited calls. The `finally` gives
  // back the real clock even if a check fails, as the next test counts from today.
  try {
    for (const _ of [1, 2]) expect(await charge({ whatsappTemplateName: "link" })).toBe("done");
    deleteAtMeta(ana, whatsappIntegrationId, "link");
    vi.setSystemTime(new Date("2030-05-06T12:05:00Z"));
    followUp(ana);
    const sent = ana.records(MessageSchema).list({ match: { documentId: id } });
    const reasons = sent.flatMap(({ trackingEvents = [] }) => trackingEvents.map(({ detail = "" }) => detail));
    // Three charges were accepted, yet one message alone has this reason: the one still waiting
    // when the template was deleted.
    expect(reasons.filter((reason) => reason.includes("excluído na Meta"))).toHaveLength(1);
  } finally {
    vi.useRealTimers();
  }
});

it("says in a charge whether it is still to be due or late", async () => {
  // Counts from the current clock at each call, so after the clock is faked below it counts from
  // the faked day.
  const due = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString();
  const charge = async (descricao: string, vencimento: string) => {
    const { id } = title("rec", descricao, { pessoaNome: "Rita", vencimento });
    const { whatsappWeb } = await shop.call<SendPaymentLinkResponseJson>(ana, "POST", "/contas/send-payment-link", {
      ids: [id],
      channel: "whatsapp",
      destinatarios: [{ contaId: id, nome: "Rita", telefone: "31988887777" }],
    });
    return whatsappWeb![0]!.mensagem;
  };
  expect(await charge("A vencer", due(5))).toContain("Lembrete: R$ 10,00 vence em");
  // Five days late is past any weekend, so the text changes from a reminder to a missing payment.
  expect(await charge("Atrasada", due(-5))).toContain("Não encontramos o pagamento");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2027-04-05T12:00:00Z") });
  // What was due on Sunday is paid in time on Monday.
  expect(await charge("De domingo", due(-1))).toContain("vence em 05/04/2027");
  vi.useRealTimers();
});
