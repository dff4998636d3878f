/*
 * Pins down the texts and flags that reminder rows show, the sentences after sending or
 * postponing, and the repurchase note of an order. The cases share one fixed clock and one pending
 * reminder, and each overrides only the fields it is about.
 */
import { expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RepurchaseJson } from "#schema/pedido/repurchase_pb.js";
import { postponedText, sendText, toRow } from "./reminderRows";
import { textoRecompra } from "./shared/repurchase";

/**
 * Months count from 0, so this is 10 March 2026 at 15:00 local time.
 */
const now = new Date(2026, 2, 10, 15);
/**
 * Due on 9 March at 20:00, only 19 hours before `now` yet on the previous calendar day, so `dias`
 * must be -1. Both moments are built from local time, which keeps the expected day the same in
 * whatever time zone the tests run.
 */
const pending: RepurchaseJson = {
  orderId: "o",
  lineId: "l",
  orderNumber: 7,
  status: "REPURCHASE_STATUS_PENDING",
  remindAt: new Date(2026, 2, 9, 20).toISOString(),
  days: 30,
};

// `toMatchObject` compares only the fields listed, so a row may gain fields without breaking these
// cases. "988887777" has 9 digits, one fewer than the 10 that count as a WhatsApp number, and so
// falls back to e-mail.
it.each<[string, RepurchaseJson, object]>([
  [
    "overdue, with a mobile phone",
    { customerPhone: "(31) 98888-7777" },
    {
      dias: -1,
      relativo: "ontem",
      info: "Na fila de hoje",
      canal: "WhatsApp",
      podeEnviar: true,
      infoGaveta: "Equipe e cliente serão avisados",
    },
  ],
  [
    "a phone too short, with an e-mail",
    { customerPhone: "988887777", customerEmail: "a@x.br" },
    { whats: false, info: "Vai por e-mail", canal: "e-mail" },
  ],
  ["without contact", {}, { info: "Só a equipe será avisada", contato: "sem celular e e-mail" }],
  [
    "sent by mail",
    {
      status: "REPURCHASE_STATUS_SENT",
      channel: "email",
      handledAt: new Date(2026, 2, 9, 9, 5).toISOString(),
      detail: "x",
    },
    { info: "às 09:05 · por e-mail", podeEnviar: false },
  ],
  [
    "failed and postponed",
    { status: "REPURCHASE_STATUS_FAILED", detail: "Número sem WhatsApp", postponedDays: 7 },
    { info: "Número sem WhatsApp", regra: "a cada 30 dias · adiado 7", podeEnviar: true },
  ],
])("shows a reminder %s", (_name, more, expected) =>
  expect(toRow({ ...pending, ...more }, now)).toMatchObject(expected),
);

// The phone is valid here; only the third argument turns the customer message off. The timeline
// therefore must not add "(cliente sem contato)".
it("promises the customer nothing where only the staff is told", () => {
  const row = toRow({ ...pending, customerPhone: "(31) 98888-7777" }, now, false);
  const staff = "Só a equipe será avisada";
  expect([row.info, row.infoGaveta, row.historico.at(-1)!.detalhe]).toEqual([staff, staff, staff]);
});

it("tells its story, with what is still to come", () => {
  const { historico } = toRow(
    {
      ...pending,
      orderType: "os",
      history: [{ title: "Lembrete adiado", at: new Date(2026, 2, 1, 8, 3).toISOString(), detail: "7 dias" }],
    },
    now,
  );
  // Stored history sits between the two opening entries and the planned notice, which comes last
  // although its date may already have passed.
  expect(historico.map(({ titulo }) => titulo)).toEqual([
    "Venda registrada",
    "Lembrete de recompra criado",
    "Lembrete adiado",
    "Aviso programado para 09/03/2026",
  ]);
  // Only the start of the sale's text is matched, since this reminder has no purchase date or
  // total.
  expect([historico[0]!.detalhe, historico[2]!.detalhe, historico[3]!.futuro]).toEqual([
    expect.stringMatching(/^OS 7 · /),
    "01/03/2026 às 08:03 · 7 dias",
    true,
  ]);
});

it("sums up sendings and postponements", () => {
  expect(sendText(1, [], false)).toBe("1 lembrete enviado");
  // Three failures but two distinct reasons: the count keeps repeats, the list drops them.
  expect(sendText(2, [{ motivo: "a" }, { motivo: "b" }, { motivo: "a" }], false)).toBe(
    "2 vendas enviadas, 3 não saíram: a · b",
  );
  // One moved reminder names its own date; two are summed up by count and days.
  expect(postponedText([pending], 1, 7)).toBe("Lembrete adiado para 09/03/2026");
  expect(postponedText([pending, pending], 2, 7)).toBe("2 lembretes adiados em 7 dias");
});

// A name of blanks counts as no customer, and that wins over a known date. Without a date, the
// pending order reckons from `now`: 10 March plus 30 days is 9 April. The closed order gets no
// date.
it.each<[string, number, string | undefined, PedidoJson]>([
  ["", 0, undefined, {}],
  ["(recompra em 30 dias, sem cliente não há lembrete)", 30, "2026-04-01T12:00:00Z", { pessoa: { nome: " " } }],
  ["(recompra em 30 dias, 01/04/2026)", 30, "2026-04-01T12:00:00Z", { pessoa: { id: "a" } }],
  ["(recompra em 30 dias)", 30, undefined, { pessoa: { nome: "Ana" }, situacao: "FECHADO" }],
  ["(recompra em 30 dias, 09/04/2026)", 30, undefined, { pessoa: { cpfCnpj: "1" }, situacao: "PENDENTE" }],
])("%s", (text, recompraDias, recompraEm, order) =>
  expect(textoRecompra({ recompraDias, recompraEm }, order, now)).toBe(text),
);
