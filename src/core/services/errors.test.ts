/*
 * Feeds made-up failures to the functions that turn them into an error record and a text for the
 * user. Refusals by the server go through `refused`, which wraps a body the way the HTTP client
 * reports it; failures without an answer go straight to `toErrorRecord`. Some of the resulting
 * records are then input for the lookups of codes and messages.
 */
import { describe, expect, it } from "vitest";
import {
  cloudflareBlockMessage,
  errorRecord,
  getErrorMessage,
  hasErrorCode,
  mensagemDoCorpoDoErro,
  toErrorRecord,
} from "./errors";

const refused = (data: unknown, status = 400, statusText = "Bad Request", headers = {}) =>
  toErrorRecord(
    { message: `Request failed with status code ${status}`, response: { data, status, statusText, headers } },
    "/tags/7?x=1",
    15_000,
  );

describe("the server's refusals", () => {
  it("lists the reasons of the details without technical prefixes", () => {
    const body = {
      code: "INVALID",
      message: "Corpo",
      details: [{ reason: "rpc error: code = Internal desc = Nome vazio" }, { message: "Cor inválida" }, {}],
    };
    // The third detail has neither reason nor message, so the body's own "Corpo" stands in for it.
    expect(refused(body)).toMatchObject({
      code: "INVALID",
      messageList: ["Nome vazio", "Cor inválida", "Corpo"],
      message: "Nome vazio|Cor inválida|Corpo",
      body,
    });
  });

  it.each([
    ["empty details", { details: [null, {}, { reason: "Nome vazio" }] }, "Nome vazio"],
    ["nothing but empty details", { details: [null, {}] }, "O servidor respondeu 400 Bad Request em /tags/7"],
    ["a document without faults", { message: '{"Validations":[]}' }, "O servidor respondeu 400 Bad Request em /tags/7"],
    ["a document with an empty fault", { message: '{"Validations":[null,{"Message":"Um"}]}' }, "Um"],
    ["another member for the text", { error: "Fora do prazo" }, "Fora do prazo"],
  ])("has words to show for %s", (_, body, text) => {
    // Without `code: 3` the body would be read by the simpler path for answers that have no code.
    // Only the start is compared, because the status sentence goes on after the path, from which
    // the query is cut.
    expect(refused({ code: 3, ...body }).message).toMatch(new RegExp(`^${text}`));
  });

  it("reads a validation document out of the message", () => {
    const document = { Validations: [{ Message: "Um" }, { Message: "Dois" }], companies: [{ id: "1", name: "Loja" }] };
    const record = refused({ code: "TERMINAL_CHOOSE_COMPANY", message: JSON.stringify(document) });
    expect(record).toMatchObject({ code: "TERMINAL_CHOOSE_COMPANY", message: "Um|Dois" });
    expect(record.details?.companies).toEqual(document.companies);
    // The entries are objects; they join as text only because each was given a `toString` that
    // returns its `Message`.
    expect(record.messageList?.join(", ")).toBe("Um, Dois");
    expect(getErrorMessage(record)).toBe("Um\nDois");
  });

  // With a code, a bare status becomes the sentence that names the path; without one, as for the
  // HTML page and null, it names only the status. Code 0 counts as none, and text that fails to
  // parse as JSON is shown as it stands.
  it.each([
    [{ code: 13, message: "Bad Gateway" }, "O servidor respondeu 502 Bad Gateway em /tags/7 sem detalhar o motivo."],
    [{ code: 13, message: "" }, "O servidor respondeu 502 Bad Gateway em /tags/7 sem detalhar o motivo."],
    [{ code: 13, message: "Estoque insuficiente" }, "Estoque insuficiente"],
    [{ code: 13, message: "{não é JSON" }, "{não é JSON"],
    [{ code: 0, error: "Sem saldo" }, "Sem saldo"],
    ["Texto do servidor", "Texto do servidor"],
    ["<!DOCTYPE html><h1>502</h1>", "O servidor respondeu 502 Bad Gateway sem detalhar o erro"],
    [null, "O servidor respondeu 502 Bad Gateway sem detalhar o erro"],
  ])("%j reads %s", (body, message) => expect(refused(body, 502, "Bad Gateway").message).toBe(message));

  it("has a text for an answer that says nothing at all", () => {
    expect(mensagemDoCorpoDoErro({})).toBe("Falha inesperada no servidor");
  });
});

// The 2 seconds come from the timeout argument, 2000 / 1000, not from the number in the message.
it.each([
  [
    { message: "canceled", code: "ERR_CANCELED" },
    { code: "CANCELED", message: "canceled" },
  ],
  [{ message: "Network Error" }, { code: "NO_RESPONSE" }],
  [
    { message: "timeout of 2000ms exceeded" },
    { code: "NO_RESPONSE", timeout: true, message: expect.stringContaining("2 segundos") },
  ],
  [{ message: "Sem id" }, { code: "", message: "Sem id" }],
])("failure without an answer: %j", (failure, record) =>
  expect(toErrorRecord(failure, "/x", 2000)).toMatchObject(record),
);

// The code must match as a whole word of the message or of the body's JSON. An underscore belongs
// to the word, so `PRODUTO_INATIVO_LOJA` doesn't count.
it.each([
  [refused({ code: "PRODUTO_INATIVO", message: "Produto inativo" }), true],
  [refused({ code: 9, message: "PRODUTO_INATIVO: Caneta" }), true],
  [refused({ code: 9, message: "x", details: [{ reason: "Caneta", metadata: { code: "PRODUTO_INATIVO" } }] }), true],
  [refused({ code: "PRODUTO_INATIVO_LOJA", message: "x" }), false],
  [new Error("x"), false],
  [undefined, false],
])("finds an application code wherever it stands (%#)", (error, found) =>
  expect(hasErrorCode(error, "PRODUTO_INATIVO")).toBe(found),
);

// Listed messages come first, then the body's message, its first detail, the failure's own message
// and last the fallback; empty entries are dropped.
it.each([
  [errorRecord("a|b", { messageList: ["a", { Message: "b" }, ""] }), "a\nb"],
  [{ message: "Request failed", response: { data: { message: "Do corpo" } } }, "Do corpo"],
  [{ message: "Request failed", response: { data: { details: [{ message: "Do detalhe" }] } } }, "Do detalhe"],
  [new Error("Próprio"), "Próprio"],
  [null, "Padrão"],
])("text of a caught failure (%#)", (failure, text) => expect(getErrorMessage(failure, "Padrão")).toBe(text));

describe("the edge protection", () => {
  const page = { "Content-Type": "text/html; charset=UTF-8", "CF-Ray": "8a1" };
  // The challenge header suffices by itself, even with status 200. The other two cases need an
  // HTML page, a `cf-ray` header and status 429 or 403.
  it.each([
    [{ status: 200, headers: { "cf-mitigated": "challenge" } }, "pediu uma verificação"],
    [{ status: 429, headers: page }, "Muitas tentativas"],
    [{ status: 403, headers: page }, "código 8a1."],
  ])("answers %j", (response, text) => expect(cloudflareBlockMessage(response)).toContain(text));

  it("leaves the server's own answers alone", () => {
    // Same headers, but 500 is not one of the two blocking statuses.
    expect(cloudflareBlockMessage({ status: 500, headers: page })).toBeNull();
    expect(refused("<html>", 403, "Forbidden", page).message).toContain("código 8a1.");
  });
});
