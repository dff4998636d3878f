// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { DomainJson } from "#schema/domain/domain_pb.js";
import { useNoticeStore } from "@/core/stores/notice";
import { hostnameIn } from "@/modules/identity/shared/hostname";
import { type DomainAnswer, DomainService } from "./DomainService";
import { type DomainAction, nextStep } from "./domainStates";
import { useDomainActions } from "./useDomainActions";
import { useIntegrationName } from "./useIntegrationName";

// A fresh store for each test, so notices do not pile up from one to the next. It must be active
// before a test reads the notice store.
beforeEach(() => setActivePinia(createPinia()));

/**
 * Opens a record with a prepared server answer and returns the service, its spy and the actions
 * together. An Error given as the answer is thrown, as a failed request would be.
 */
function open(record: DomainJson, answer: DomainAnswer | Error = {}) {
  const service = new DomainService();
  service.setRecord(record);
  // The four domain actions all go through call, so one spy covers them and nothing reaches the
  // network.
  const call = vi.spyOn(service, "call").mockImplementation(async () => {
    if (answer instanceof Error) throw answer;
    return answer as never;
  });
  return { service, call, ...useDomainActions(service) };
}
/**
 * A function, because the store is replaced before each test and the notices have to be read after
 * the action.
 */
const notices = () => useNoticeStore().notices.map(({ message }) => message);
const DONE = "Operação executada com sucesso.";

describe("an action on a domain", () => {
  // Each row holds the name, action, answer, banner type, banner message and notices. An answer
  // without a success member counts as done; only an explicit false is a refusal. Checking reports
  // in the banner alone, and so do failures.
  it.each<[string, DomainAction, DomainAnswer | Error, string, string, string[]]>([
    ["without any word counts as done", "validate", {}, "success", DONE, [DONE]],
    ["that only looks shows no notice", "check", { success: true, message: "Tudo certo" }, "success", "Tudo certo", []],
    ["that the server refuses", "activate", { success: false }, "error", "Não foi possível concluir a operação.", []],
    ["that fails with a reason", "deactivate", new Error("Sem rede"), "error", "Sem rede", []],
    ["that fails without one", "deactivate", new Error(""), "error", "Erro ao executar ação no domínio.", []],
  ])("%s", async (_what, action, answer, type, message, shown) => {
    const { runDomainAction, banner, running } = open({ id: "d1" }, answer);
    await runDomainAction(action);
    // An empty running name shows that the action was released again, after a failure as well.
    expect([banner.type, banner.message, running.value]).toEqual([type, message, ""]);
    expect(notices()).toEqual(shown);
  });

  // Without an id the server must not be asked at all; the user gets a notice instead.
  it("needs a saved record", async () => {
    const { runDomainAction, call } = open({ hostname: "a.example" });
    await runDomainAction("validate");
    expect(call).not.toHaveBeenCalled();
    expect(notices()).toEqual(["Salve o domínio antes de executar esta ação."]);
  });

  it("brings the new state, and leaves what is being typed", async () => {
    const { service, runDomainAction } = open(
      { id: "d1", description: "" },
      { domain: { id: "d1", description: "", status: "DOMAIN_STATUS_VERIFIED" } },
    );
    // Typed after the record was opened, while the server's answer still carries the old, empty
    // description. The action has to take over the new status without overwriting this text.
    service.record.description = "Loja nova";
    await runDomainAction("validate");
    expect(service.record).toMatchObject({ status: "DOMAIN_STATUS_VERIFIED", description: "Loja nova" });
    // The typed description still counts as an unsaved change, so taking in the answer must not
    // mark the whole record as saved.
    expect(service.recordChanged()).toBe(true);
  });
});

it("looks up the name of an integration once", async () => {
  const service = new DomainService();
  // "a" has a description, while "b" gets an answer without an integration and so must end in an
  // empty name.
  const answers: Record<string, object> = { a: { integration: { id: "a", description: "Conta da loja" } }, b: {} };
  const get = vi
    .spyOn(service, "GET")
    .mockImplementation(
      async (url) => ({ data: answers[url.split("/").pop()!] ?? Promise.reject(new Error("404")) }) as never,
    );
  const { integrations, integrationName } = useIntegrationName(service);
  const nameOf = async (integrationId: string) => {
    service.record.integrationId = integrationId;
    // Waits one turn of the timer queue, so that the watcher and the mocked request have finished
    // before the name is read.
    await new Promise((resolve) => setTimeout(resolve));
    return integrationName.value;
  };
  // The awaits run one after the other, so the last "a" comes after "b" and has to be answered
  // from what the first lookup kept.
  expect([await nameOf(""), await nameOf("a"), await nameOf("b"), await nameOf("a")]).toEqual([
    "",
    "Conta da loja",
    "",
    "Conta da loja",
  ]);
  expect(get.mock.calls.filter(([url]) => url === "/integrations/a")).toHaveLength(1);
  // Only "a" is kept; the lookup of "b" brought nothing to add.
  expect(integrations).toHaveLength(1);
});

/**
 * The DNS and certificate states a domain needs before it can be activated. Where a row names
 * sslStatus after spreading this, the later value wins.
 */
const ready = { dnsStatus: "DOMAIN_DNS_STATUS_OK", sslStatus: "DOMAIN_SSL_STATUS_ISSUED" } as const;
// No action is expected where the user has nothing to press here: an unsaved record and a domain
// already on the air.
it.each<[DomainJson, DomainAction | undefined]>([
  [{}, undefined],
  [{ id: "d", status: "DOMAIN_STATUS_PENDING" }, "validate"],
  [{ id: "d", status: "DOMAIN_STATUS_VERIFIED", dnsStatus: "DOMAIN_DNS_STATUS_PENDING" }, "check"],
  [{ id: "d", status: "DOMAIN_STATUS_VERIFIED", ...ready, sslStatus: "DOMAIN_SSL_STATUS_PENDING" }, "check"],
  [{ id: "d", status: "DOMAIN_STATUS_VERIFIED", ...ready }, "activate"],
  [{ id: "d", status: "DOMAIN_STATUS_ACTIVE", ...ready }, undefined],
])("the next step of %j is %s", (domain, action) => expect(nextStep(domain).action).toBe(action));

// Scheme, path, query, outer spaces and a final dot go, capitals become small and accents turn
// into punycode. A single label, an IPv4 address and a name with an underscore give undefined.
it.each([
  ["https://Loja.Exemplo.com.br/produtos?x=1", "loja.exemplo.com.br"],
  ["  loja.exemplo.com.br. ", "loja.exemplo.com.br"],
  ["açaí.com.br", "xn--aa-4iaz.com.br"],
  ["loja", undefined],
  ["10.0.0.1", undefined],
  ["loja_1.com.br", undefined],
])("the host name in %j", (text, hostname) => expect(hostnameIn(text)).toBe(hostname));
