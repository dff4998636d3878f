/*
 * Fills a demo company with message templates and chooses the accounts that send them. The
 * templates go straight into the store, past the checks and the retiring of others that the
 * template rules perform, so the list itself has to respect those rules. Accounts are then
 * assigned by event and channel, not by template, because that is how the sending account is
 * looked up.
 */
import { MessageTemplateSchema, type MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { setAccount } from "./messageAccounts.ts";
import type { Sample } from "../../core/samples/samples.ts";

const OFFICIAL = "CHANNEL_WHATSAPP_OFFICIAL";
/**
 * Shared by the official templates. The fixed time keeps the sample the same on each run, and none
 * of them is PENDING, so the regular look at reviews leaves them unchanged.
 */
const atMeta = { language: "pt_BR", submittedAt: "2026-01-12T13:00:00Z" };

/** Sample templates, one in each state. */
const templates: MessageTemplateJson[] = [
  {
    name: "Pedido pronto, com horário da loja",
    eventType: "vendas.pedido.pronto",
    channel: "CHANNEL_WHATSAPP",
    content:
      "Oi, {{cliente.nome}}! 😊\n\nSeu pedido {{pedido.numero}} está prontinho. A loja fica aberta até as 19h, e aos sábados até as 14h.\n\nEmpório Serra Azul",
    isDefault: true,
  },
  {
    name: "Pedido a caminho",
    eventType: "vendas.pedido.enviado",
    channel: "CHANNEL_EMAIL",
    subject: "Seu pedido {{pedido.numero}} saiu para entrega",
    content:
      "<h2>Está a caminho!</h2><p>Olá, <strong>{{cliente.nome}}</strong>.</p><p>O pedido {{pedido.numero}} saiu agora da loja e chega até {{pedido.prazo}}.</p>" +
      '<ul><li>Confira os produtos na frente do entregador.</li><li>Queijos e embutidos vão em caixa térmica.</li></ul><p><a href="{{pedido.link}}">Acompanhar a entrega</a></p><p>{{empresa.nome}}</p>',
    isDefault: true,
  },
  {
    name: "Aviso de retirada",
    eventType: "vendas.pedido.pronto",
    channel: OFFICIAL,
    content: "Olá, {{cliente.nome}}! O pedido {{pedido.numero}} está pronto para retirada. Esperamos você.",
    isDefault: true,
    whatsappOfficial: { ...atMeta, name: "aviso_de_retirada", metaId: "meta-2001", status: "APPROVED", approved: true },
  },
  {
    name: "Link de pagamento",
    eventType: "financeiro.cobranca.link",
    channel: OFFICIAL,
    content:
      "Olá, {{cliente.nome}}! Sua conta de {{cobranca.valor}} vence em {{cobranca.vencimento}}. Pague por aqui: {{cobranca.link}} Obrigado.",
    isDefault: true,
    whatsappOfficial: { ...atMeta, name: "link_de_pagamento", metaId: "meta-2003", status: "APPROVED", approved: true },
  },
  {
    name: "Cobrança a vencer",
    eventType: "financeiro.cobranca.vencimento",
    channel: OFFICIAL,
    content: "{{cliente.nome}}, sua parcela de {{cobranca.valor}} vence em {{cobranca.vencimento}}.",
    whatsappOfficial: {
      ...atMeta,
      name: "cobranca_a_vencer",
      status: "REJECTED",
      rejectedReason: "O texto não pode começar nem terminar com uma variável.",
    },
  },
  {
    name: "Pedido confirmado",
    eventType: "vendas.pedido.confirmado",
    channel: OFFICIAL,
    content:
      "Olá, {{cliente.nome}}! Recebemos o pedido {{pedido.numero}}, no valor de {{pedido.valor}}. Obrigado pela compra.",
    whatsappOfficial: { ...atMeta, name: "pedido_confirmado", metaId: "meta-2002", status: "", approved: true },
  },
];

const sample: Sample = (context, size) => {
  // Smaller sample sizes get no templates and no account choices.
  if (size !== "full") return;
  // create does not retire another template for the same use, so the list may hold only one with
  // isDefault for each event and channel. "vendas.pedido.pronto" appears twice with it, but on two
  // different channels. Official ones carry the flag only where they are approved.
  for (const template of templates) context.records(MessageTemplateSchema).create(template);
  for (const eventType of ["vendas.pedido.pronto", "vendas.pedido.confirmado", "financeiro.cobranca.vencimento"]) {
    // Sets the account directly, without the test in setIntegration that account and channel
    // match, so the ids have to be paired with the right channel here.
    setAccount(context, { eventType, channel: OFFICIAL }, "conta-whatsapp-oficial");
  }
  setAccount(context, { eventType: "vendas.pedido.pronto", channel: "CHANNEL_WHATSAPP" }, "conta-whatsapp-balcao");
};
export default sample;
export const demoOnly = true;
