/*
 * Covers how a template becomes a message for one customer: which templates are offered, which
 * fields the user is asked to fill in, and what text comes out. Plain objects go in and results
 * are compared whole, so order and escaping count too.
 */
import { expect, it, vi } from "vitest";
import { fieldsOf, fillTemplate, sendableTemplates } from "./templateSend";

vi.mock("dompurify", () => ({ default: {} }));

it("offers what may go out, the free message first", () => {
  const official = { channel: "CHANNEL_WHATSAPP_OFFICIAL" };
  const templates = [
    { id: "replaced", systemDefault: true },
    { id: "own" },
    { id: "waiting", ...official, whatsappOfficial: { status: "PENDING" } },
    { id: "approved", ...official, whatsappOfficial: { status: "APPROVED" } },
    { id: "contact", eventType: "pessoas.contato", systemDefault: true, isDefault: true },
  ];
  // "contact" stands last in the input and still leads; "own" and "approved" keep their input
  // order, because the sort is stable.
  expect(sendableTemplates(templates).map(({ id }) => id)).toEqual(["contact", "own", "approved"]);
});

it("asks once for each variable, by its name for people", () => {
  const events = [{ id: "e", variables: [{ text: "Número do pedido", expression: "{{pedido.numero}}" }] }];
  const template = { eventType: "e", subject: "{{pedido.numero}}", content: "{{ pedido.numero }} {{mensagem}}" };
  expect(fieldsOf(template, events)).toEqual([
    { name: "pedido.numero", caption: "Número do pedido", isLong: false },
    { name: "mensagem", caption: "mensagem", isLong: true },
  ]);
});

it("puts typed values into an e-mail as text, and leaves what is missing to be seen", () => {
  const template = { channel: "CHANNEL_EMAIL", subject: "{{a}}", content: "<p>{{a}} {{b}}</p>" };
  expect(fillTemplate(template, { a: "<b>\n2" })).toEqual({
    subject: "<b>\n2",
    content: "<p>&lt;b&gt;<br>2 {{b}}</p>",
  });
});
