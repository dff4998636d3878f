import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { SugerePlanoContaIaResponseJson } from "#schema/contas/summaries_pb.js";
import type { SendPaymentLinkResponseJson } from "#schema/contas/operations_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { makeTitles } from "./shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

const title = (tipo: "pag" | "rec", descricao: string, more: ContasJson = {}) =>
  makeTitles(ana, { tipo, origem: "ENTRADA", origemId: descricao }, [{ key: "1", descricao, valor: 10, ...more }])[0]!;

it("suggests accounts by what was classified before, and never one that groups others", async () => {
  const chart = ana.records(PlanoContaSchema);
  const group = chart.create({ codigo: "2", nome: "Despesas" }).id!;
  const [energy, rent] = ["Energia", "Aluguel"].map(
    (nome, index) => chart.create({ codigo: `2.0${index + 1}`, nome, parentId: group }).id!,
  );
  title("pag", "Conta de energia elétrica outubro", { planoContaId: energy, pessoaId: "cemig" });
  title("pag", "Aluguel da loja", { planoContaId: rent });
  title("pag", "Seguro contra incêndio", { planoContaId: group });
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
  expect(open.map(({ id }) => found.get(id))).toEqual(["Energia", "Aluguel", "", ""]);
  expect((await ask([open[1]!.id!])).sugestoes).toHaveLength(1);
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
  expect(await charge()).toContain("só envia modelos aprovados pela Meta");
  const template = {
    eventType: "financeiro.cobranca.link",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    content: "Pague: {{cobranca.link}}",
  } as const;
  const add = (name: string, status: string) =>
    ana
      .records(MessageTemplateSchema)
      .create({ ...template, name, whatsappOfficial: { name, language: "pt_BR", status } });
  add("espera", "PENDING");
  add("link", "APPROVED");
  expect(await charge({ whatsappTemplateName: "espera" })).toContain('"espera" não está aprovado');
  expect(await charge({ whatsappTemplateName: "link", whatsappTemplateLanguage: "en" })).toContain(
    '"link" não está aprovado',
  );
  expect(await charge({ whatsappTemplateName: "link", whatsappTemplateLanguage: "pt_BR" })).toBe("done");
});

it("says in a charge whether it is still to be due or late", async () => {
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
  expect(await charge("Atrasada", due(-5))).toContain("Não encontramos o pagamento");
});
