// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { useAppStore } from "@/core/stores/app";
import { httpClient } from "@/core/services/http";
import { loadOrgLoginData, onOrgActivated, refreshSessionOrg, upsertSessionOrg } from "./orgs";
import { switchOrg } from "./switchOrg";

let store: ReturnType<typeof useAppStore>;
const answer = vi.fn();
// Requests end here instead of on the network: `answer` gets the request's config, and its
// recorded calls show what would have been sent.
httpClient.defaults.adapter = async (config) => answer(config);
const activated = vi.fn();
// Registered once for all tests, since the steps live in the module and not in the store;
// mockReset() clears the calls but leaves the function registered.
onOrgActivated(activated);

beforeEach(() => {
  setActivePinia(createPinia());
  store = useAppStore();
  // The token and the user id are needed by loadOrgLoginData(), which returns null without them.
  store.setInfoLogin({
    token: "segredo",
    userId: "u1",
    orgs: [
      { id: "a", name: "A", cpfCnpj: "1" },
      { id: "b", name: "B" },
    ],
  });
  store.setCurrentOrg("a");
  answer.mockReset();
  activated.mockReset();
});

/**
 * An adapter must return a whole axios response, including the config of its request.
 */
const respond = (data: object) =>
  answer.mockImplementation((config) => ({ data, status: 200, statusText: "", headers: {}, config }));
const ids = () => store.infoLogin.orgs.map(({ id }) => id);

describe("the session's companies", () => {
  // Each row gives the record, the options, the ids then expected in the list, and the current id.
  // In the second, "c" becomes current but the list stays at "a" and "b", because joining it takes
  // addToList.
  it.each([
    ["a listed one", { id: "b", name: "B2" }, {}, ["a", "b"], "b"],
    ["an unlisted one, such as a client's", { id: "c" }, {}, ["a", "b"], "c"],
    ["an unlisted one to be kept", { id: "c" }, { addToList: true }, ["a", "b", "c"], "c"],
    [
      "one that is only brought up to date",
      { id: "b", name: "B2" },
      { activate: false, addToList: false },
      ["a", "b"],
      "a",
    ],
  ])("take %s", (_what, org, options, list, current) => {
    upsertSessionOrg(org, options);
    expect([ids(), store.currentOrg.id]).toEqual([list, current]);
    // Only the last row ends at "a", which was current from the start: with `activate` false no
    // step runs, otherwise exactly one run is due.
    expect(activated).toHaveBeenCalledTimes(current === "a" ? 0 : 1);
  });

  it("keep what a newer record does not say", () => {
    upsertSessionOrg({ id: "a", name: "A2" }, { activate: false });
    // The new record is spread over the old entry, so cpfCnpj stays although the update lacks it.
    expect(store.infoLogin.orgs[0]).toEqual({ id: "a", name: "A2", cpfCnpj: "1" });
  });

  it("follow the server, the current one included", async () => {
    // The snake_case name tests the fallback for answers that lack orgLoginModel.
    respond({ org_login_model: { id: "a", groupName: "Grupo" } });
    expect(await refreshSessionOrg("a")).toBe(true);
    expect([store.currentOrg, store.infoLogin.orgs[0]]).toMatchObject([
      { name: "A", groupName: "Grupo" },
      { groupName: "Grupo" },
    ]);
    // Refreshing sets the current company directly, without the steps that follow a change of
    // company.
    expect(activated).not.toHaveBeenCalled();
  });
});

describe("the record of a company for the session", () => {
  it("is asked for in the name of that company", async () => {
    respond({ orgLoginModel: { id: "b" } });
    expect(await loadOrgLoginData("b")).toEqual({ id: "b" });
    const { url, params, headers } = answer.mock.calls[0][0];
    expect([url, params]).toEqual([expect.stringMatching(/\/api\/auth\/login-data\/b$/), { user_id: "u1" }]);
    // The current company is still "a"; the headers must name the requested "b".
    expect(headers).toMatchObject({ Token: "segredo", org: "b", "Grpc-Metadata-tenant": "b", "grpc-gateway": "true" });
  });

  it("is not asked for without a session, and a failure tells nothing of it", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    // The config carries the Token header, as in a real axios error, so logging the whole error
    // would reveal "segredo".
    answer.mockImplementation((config) =>
      Promise.reject(Object.assign(new Error("caiu"), { config, response: { status: 500 } })),
    );
    expect(await loadOrgLoginData("b")).toBeNull();
    expect(JSON.stringify(log.mock.calls)).not.toContain("segredo");
    expect(log.mock.calls[0]).toEqual(["Erro ao hidratar organização selecionada:", 500, "caiu"]);
    store.logout();
    expect(await loadOrgLoginData("b")).toBeNull();
    // The count stays at one because the call after logout() returns before it sends anything.
    expect(answer).toHaveBeenCalledTimes(1);
    log.mockRestore();
  });

  it("leaves the user where he is when the other company is closed to him, and goes there while the line is down", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const response = { status: 403, data: { code: "ACCESS_BLOCKED", message: "Seu acesso está bloqueado." } };
    answer.mockRejectedValueOnce(Object.assign(new Error("403"), { response }));
    expect([await switchOrg("b"), store.currentOrg.id]).toEqual([false, "a"]);
    // Without a response there is no 403, so no refusal is reported. The record is missing in both
    // cases; only a refusal keeps the user in "a".
    answer.mockRejectedValueOnce(new Error("caiu"));
    expect([await switchOrg("b"), store.currentOrg.id]).toEqual([true, "b"]);
    log.mockRestore();
  });
});
