/*
 * Checks that saving a company whose document belongs to another one asks the user first, and
 * repeats the call only on consent. The transport is replaced, so the real service runs without a
 * server.
 */
import { expect, it, vi } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { OrgService } from "./OrgService";

/**
 * Hoisted because `vi.mock` moves above the imports and its factory needs this function.
 */
const answer = vi.hoisted(() => vi.fn());
vi.mock("@/core/dialogs", async (original) => ({ ...(await original<object>()), $confirm: answer }));

// Each row holds the user's answer, the `acceptsReview` flag expected on each call in order, and
// the text expected at the end.
it.each([
  ["confirm", [undefined, true], "11222333000181"],
  ["cancel", [undefined], "Nada foi gravado"],
])("a company with the CNPJ of another one is stored once the user agrees: %s", async (action, sent, outcome) => {
  answer.mockResolvedValue(action);
  // Rejects until the flag is set, then echoes the company.
  const call = vi.spyOn(ServiceTransport.prototype, "call").mockImplementation((_method, request) => {
    const { acceptsReview, org } = request as { acceptsReview?: boolean; org: object };
    if (!acceptsReview) return Promise.reject(errorRecord("É de outra.", { code: "DOCUMENTO_DE_OUTRA" }));
    return Promise.resolve({ org } as never);
  });
  const service = new OrgService();
  service.setRecord({ id: "loja", name: "Loja", cpfCnpj: "" });
  service.record.cpfCnpj = "11.222.333/0001-81";
  const saved = await service.save().then(
    () => service.prepareRecord(service.record).cpfCnpj,
    (failure: Error) => failure.message,
  );
  expect(saved).toContain(outcome);
  expect(call.mock.calls.map(([, request]) => (request as { acceptsReview?: boolean }).acceptsReview)).toEqual(sent);
  call.mockRestore();
});
