import { describe, expect, it } from "vitest";
import type { PedidoEventJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { destinosLembreteOrcamento, statusLembreteOrcamento } from "./quoteReminders";

const at = (day: string, time = "12:00") => new Date(`${day}T${time}:00`);
const sales = { orcamentoLembreteCliente: true, orcamentoDiasAvisoValidade: 3 };
const reminder = (momento: string, validade = "2026-03-20"): PedidoEventJson => ({
  type: "PEDIDO_EVENT_TYPE_REMINDER_SENT",
  description: "Lembrete enviado",
  details: JSON.stringify({ validade, momento }),
  createdAt: at("2026-03-17", "08:00").toISOString(),
});
const sentTo = (canal: string, destino: string): PedidoEventJson => ({
  type: "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
  details: JSON.stringify({ canal, destino }),
});
const quote = (more: PedidoJson = {}): PedidoJson => ({
  lembreteCliente: true,
  situacao: "PENDENTE",
  validade: at("2026-03-20", "23:59").toISOString(),
  pessoa: { email: "rita@x.example" },
  ...more,
});
const last = (order: PedidoJson, now: Date, config: object = sales) =>
  statusLembreteOrcamento(order, config, now)?.at(-1)?.texto;
const noted = "Lembrete enviado em 17/03/2026 às 08:00.";

describe("reminder of a quote", () => {
  it.each([
    [
      "some days before",
      quote(),
      at("2026-03-10"),
      "Lembrete da validade sai em 17/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    [
      "at the next round when those days have begun",
      quote(),
      at("2026-03-18"),
      "Lembrete da validade sai em 19/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    [
      "today while the round is to come",
      quote(),
      at("2026-03-18", "07:30"),
      "Lembrete da validade sai em 18/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    [
      "whoever is its customer now",
      quote({
        events: [
          {
            ...sentTo("email", "eva@x.example"),
            details: '{"canal":"email","destino":"eva@x.example","cliente":"eva"}',
          },
        ],
      }),
      at("2026-03-10"),
      "Lembrete da validade sai em 17/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    [
      "no reminder after the last round before the end",
      quote(),
      at("2026-03-20"),
      "Aviso de vencido sai em 21/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    [
      "the end, once reminded",
      quote({ events: [reminder("antes")] }),
      at("2026-03-18"),
      "Aviso de vencido sai em 21/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    [
      "anew for another validity",
      quote({ events: [reminder("antes", "2026-03-01"), reminder("vencido", "2026-03-01")] }),
      at("2026-03-10"),
      "Lembrete da validade sai em 17/03/2026 às 8h para o e-mail rita@x.example.",
    ],
    ["nothing more after both", quote({ events: [reminder("antes"), reminder("vencido")] }), at("2026-03-22"), noted],
    [
      "not after a week",
      quote(),
      at("2026-03-27"),
      "Lembrete automático não sai: o orçamento venceu há mais de uma semana.",
    ],
    [
      "not without validity",
      quote({ validade: undefined }),
      at("2026-03-10"),
      "Lembrete automático não sai: o orçamento está sem data de validade.",
    ],
    [
      "not once answered",
      quote({ acompanhamento: { code: "APROVADO", name: "Aprovado" } }),
      at("2026-03-10"),
      "Lembrete automático não sai: o orçamento está na etapa Aprovado.",
    ],
    [
      "not to who has called his order off",
      quote({ events: [sentTo("email", "a@x.example"), { type: "PEDIDO_EVENT_TYPE_CONVERTED" }] }),
      at("2026-03-10"),
      "Lembrete automático não sai: a venda deste orçamento foi cancelada. Envie-o de novo, se ainda valer.",
    ],
    [
      "not to who waits for another offer",
      quote({
        respostaCliente: "RESPOSTA_CLIENTE_AJUSTE",
        events: [sentTo("email", "a@x.example"), { type: "PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED" }],
      }),
      at("2026-03-10"),
      "Lembrete automático não sai: o cliente pediu um ajuste ou uma conversa. Envie-o de novo, se ainda valer.",
    ],
    [
      "not without an address",
      quote({ pessoa: { telefone: "3221-5500 9" } }),
      at("2026-03-10"),
      "Lembrete automático não sai: o cliente está sem e-mail e sem telefone.",
    ],
  ])("says %s", (_case, order, now, text) => expect(last(order, now)).toBe(text));

  it("says what went out also when reminders are switched off, and nothing for quotes that are done", () => {
    expect(statusLembreteOrcamento(quote({ events: [reminder("antes")] }), {}, at("2026-03-18"))).toEqual([
      { texto: noted, alerta: false },
      { texto: "Lembrete automático não sai: está desligado em Configurações → Vendas.", alerta: true },
    ]);
    for (const more of [{ situacao: "FECHADO" }, { lembreteCliente: false }])
      expect(last(quote(more), at("2026-03-10"))).toBeUndefined();
  });

  it("goes where the customer was reached last on each channel", () => {
    const events = [
      sentTo("whatsapp", "31 99999-0000"),
      sentTo("email", "a@x.example"),
      { ...sentTo("", ""), details: "{" },
      sentTo("email", "b@x.example"),
    ];
    expect(destinosLembreteOrcamento(quote({ events }))).toEqual(["o WhatsApp 31 99999-0000", "o e-mail b@x.example"]);
    expect(destinosLembreteOrcamento({ pessoa: { email: "rita@x", telefone: "(31) 3221-5500" } })).toEqual([
      "o WhatsApp (31) 3221-5500",
    ]);
  });
});
