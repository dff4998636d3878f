/*
 * Checks the charging functions against a fake service that records its arguments and gives a
 * fixed answer. The tests look at both the outcome returned and the arguments passed, so changing
 * the order of the parameters of `sendPaymentLink` breaks them.
 */
import { expect, it, vi } from "vitest";
import { type Card, type Charged, chargeByEmail, chargeBySms, chargeByWhatsApp, hasSeveralCustomers } from "./charging";

/**
 * Nothing is typed on this card; each test fills in just the contact it is about.
 */
const card: Card = {
  email: "",
  nome: "",
  telefone: "",
  emailIntegrationId: "e",
  whatsappIntegrationId: "w",
  smsIntegrationId: "s",
  templateName: "",
  templateLanguage: "",
  messageTemplateId: "m",
  isLocalApp: false,
};
/**
 * The first and last rows belong to one customer. E-mail reaches these two, WhatsApp only the
 * first, and Bia can be reached by neither.
 */
const rows: Charged[] = [
  { id: "1", pessoa: { id: "a", nome: "Ana", email: "ana@x.example", telefone: "1" } },
  { id: "2", pessoa: { id: "b", nome: "Bia" } },
  { id: "3", pessoa: { id: "a", nome: "Ana", email: "ana@x.example" } },
];
/**
 * The empty default answer makes the functions fall back on their own defaults for missing lists.
 */
const setUp = (answer: object = {}) => ({ sendPaymentLink: vi.fn(async (..._: unknown[]) => answer) });

it("sees a second customer", () => {
  expect([hasSeveralCustomers(rows), hasSeveralCustomers([rows[0]!, rows[2]!])]).toEqual([true, false]);
});

it("sends each customer his own, and says who has no e-mail", async () => {
  const service = setUp();
  const { text } = await chargeByEmail(service, rows, { ...card, email: "typed@x.example" }, true, "conta");
  expect(text).toBe("2 conta(s) enviado(s) para o e-mail de cada cliente. 1 sem e-mail cadastrado, não enviado(s)");
  // The typed address is ignored when each customer gets his own, and whole rows are passed
  // instead of ids.
  expect(service.sendPaymentLink.mock.calls[0]).toEqual([[rows[0], rows[2]], "", "email", "e", {}, "m"]);
});

it("sends all to a typed address, by id", async () => {
  const service = setUp();
  await chargeByEmail(service, rows, { ...card, email: " x@x.example " }, false, "conta");
  expect(service.sendPaymentLink.mock.calls[0]!.slice(0, 2)).toEqual([["1", "2", "3"], "x@x.example"]);
  await chargeBySms(service, rows, { ...card, email: "x@x.example" });
  expect(service.sendPaymentLink.mock.calls[1]!.slice(0, 5)).toEqual([
    ["1", "2", "3"],
    "",
    "sms",
    "",
    { smsIntegrationId: "s", messageTemplateId: "m" },
  ]);
});

it("needs a name with a typed phone, and opens messages only in the user's own app", async () => {
  const service = setUp({ whatsappWeb: [{ numero: "1", mensagem: "Oi" }] });
  expect(
    (await chargeByWhatsApp(service, rows, { ...card, telefone: "31999990000" }, false, "conta")).whatsappWeb,
  ).toEqual([]);
  // A phone without a name is not used, so the charge goes to the row that has its own phone.
  expect(service.sendPaymentLink.mock.calls[0]![0]).toEqual([rows[0]]);
  expect(
    (await chargeByWhatsApp(service, rows, { ...card, isLocalApp: true }, false, "conta")).whatsappWeb,
  ).toHaveLength(1);
  await expect(chargeByWhatsApp(service, [rows[1]!], card, true, "conta")).rejects.toThrow("Preencha nome e telefone");
});
