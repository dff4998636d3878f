/*
 * Exercises support visits, the handing on of clients and the life of a reseller's brand through
 * the gateway's routes, against a small set of companies built anew for each test. The rule
 * modules are imported for their side effects, since the calls below reach them by path and not by
 * function. Helpers wrap the calls: some return the answer, others pass through outcome(), which
 * gives "done" or the error as text to match. Most scenarios are sequences, where each step relies
 * on the state the one before it left in the companies.
 */
import "../../core/zone.ts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { OrgJson, OrgLoginModelJson } from "#schema/org/org_pb.js";
import type { SupportAccessJson } from "#schema/org/support_access_pb.js";
import type { WhiteLabelJson } from "#schema/org/white_label_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { companyView } from "../portal/shared/views.ts";
import "./auth.rules.ts";
import "./client.rules.ts";
import "../settings/config.rules.ts";
import "./invitation.rules.ts";
import "./org.rules.ts";
import "./revenda.rules.ts";
import "./security.rules.ts";
import "./supportAccess.rules.ts";

/**
 * Static imports are evaluated before this line runs, so the rule modules above have already been
 * loaded when the routes are awaited.
 */
const { findRoute } = await import("../../core/routes.ts");
let companies: TestCompanies;
/**
 * The empty object only lets the destructuring succeed at load time; beforeEach assigns the real
 * functions, and the helpers read these variables when they are called.
 */
let { as, call }: TestCompanies = {} as TestCompanies;

beforeEach(() => {
  // Two resellers with one client each, so every rule can be tried on an own and on a foreign
  // client. The ids differ from the identifications ("rival" and "revenda-b"), which shows by
  // which one a reseller was found.
  const orgs: OrgJson[] = [
    { id: MAKER, name: "Fabricante" },
    { id: "revenda", name: "Revenda A", identification: "revenda-a", revenda: { supportInfo: "Ligue" } },
    { id: "rival", name: "Revenda B", identification: "revenda-b", revenda: {} },
    { id: "loja", name: "Loja", revendaId: "revenda" },
    { id: "alheia", name: "Loja alheia", revendaId: "rival" },
  ];
  companies = makeTestCompanies(orgs, findRoute);
  ({ as, call } = companies);
  // A second user of the shop with fewer rights than its administrator, for the cases where it
  // matters who answers, ends a visit or is notified.
  companies.system.users.create(
    { name: "caixa", username: "caixa", orgs: { loja: memberOf("loja", "cashier") }, defaultOrgId: "loja" },
    "caixa",
  );
});
afterEach(() => {
  // Done here and not in the tests, because a failed expectation would skip a reset at the end of
  // a test and leave the next one with a stopped clock.
  vi.useRealTimers();
  companies.close();
});

const agent = () => as("revenda.admin");
/**
 * The same person as agent(), but with the client as the current company; this is the context that
 * a visit opens or closes.
 */
const inside = () => as("revenda.admin", "loja");
/**
 * The defaults make a valid request; since the argument is spread last, a test names only the
 * field it wants to change.
 */
const ask = (request: object) =>
  call<{ id: string; status: string }>(agent(), "POST", "/support-access", {
    orgId: "loja",
    targetUserId: "loja.admin",
    reason: "Nota parada",
    ...request,
  });
const answer = (id: string, granted: boolean, user = "loja.admin") =>
  call(as(user), "POST", `/support-access/${id}/answer`, { id, granted });
/**
 * Probes whether the visit is open: any ordinary request made from inside the client will do, as
 * only "done" or the refusal is of interest.
 */
const work = () => outcome(call(inside(), "POST", "/orgs/list"));
const status = async (id: string) =>
  (await call<{ status: string }>(agent(), "GET", `/support-access/${id}/status`)).status;

describe("support access", () => {
  it("opens the company once its user agrees, for a few hours, with his rights and no way to stay", async () => {
    // Only Date is faked, so real timers keep working for the awaited calls while the clock stands
    // still until it is set.
    vi.useFakeTimers({ toFake: ["Date"] });
    expect(await work()).toMatch(/não tem acesso/);
    const { id } = await ask({});
    expect(await status(id)).toBe("SUPPORT_ACCESS_STATUS_PENDING");
    expect(inboxOf(as("loja.admin"), "loja.admin")).toHaveLength(1);
    // Asking alone opens nothing: the refusal is the same as before the request.
    expect(await work()).toMatch(/não tem acesso/);
    expect(await outcome(answer(id, true, "caixa"))).toMatch(/Só quem recebeu/);

    await answer(id, true);
    expect(await status(id)).toBe("SUPPORT_ACCESS_STATUS_ACTIVE");
    expect(await work()).toBe("done");
    const { orgLoginModel } = await call<{ orgLoginModel: OrgLoginModelJson }>(agent(), "GET", "/auth/login-data/loja");
    // The specific false has to stand beside the wildcard true, otherwise the visitor could create
    // a user and keep a way in after the visit.
    expect(orgLoginModel.permissions).toMatchObject({ "*": true, "sistema.usuario.cria": false });
    expect(
      await outcome(call(inside(), "POST", "/invitations", { user: { email: "eu@x.example", groupId: "admin" } })),
    ).toMatch(/PERMISSION_DENIED/);
    expect(await outcome(call(inside(), "POST", "/config/certificado/download/codigo"))).toMatch(
      /suporte não pode baixar/,
    );
    const { accesses } = await call<{ accesses: SupportAccessJson[] }>(
      as("loja.admin"),
      "POST",
      "/support-access/list",
    );
    expect(accesses).toMatchObject([
      { userName: "revenda.admin", reason: "Nota parada", enteredAt: expect.any(String) },
    ]);

    // The clock has not moved since the answer, so this is 14,400,001 ms later, one millisecond
    // past four hours.
    vi.setSystemTime(Date.now() + 4 * 60 * 60_000 + 1);
    expect(await work()).toMatch(/SUPPORT_ACCESS_ENDED/);
    expect(await status(id)).toBe("SUPPORT_ACCESS_STATUS_EXPIRED");
  });

  it("gives no more rights than the one who let it in", async () => {
    const { id } = await ask({ targetUserId: "caixa" });
    await answer(id, true, "caixa");
    // The agent administers his own company, yet inside the shop he gets the cashier's rights:
    // tags may be read, settings may not be changed.
    expect([inside().can("cadastros.tag.consulta"), inside().can("sistema.config.altera")]).toEqual([true, false]);
    // Who may not work there himself lets nobody in.
    const block = (status: string) => call(as("loja.admin"), "POST", "/users/caixa/status", { status });
    // The visit hangs on the person who granted it, so blocking him ends it without any call to
    // the end route.
    await block("USER_STATUS_BLOCKED");
    expect(await work()).toMatch(/SUPPORT_ACCESS_ENDED/);
    await block("USER_STATUS_ACTIVE");
  });

  // Each row changes the valid request of ask() in one respect. A reason of spaces counts as none,
  // and a user of another company is no valid target.
  it.each<[string, object, RegExp]>([
    [
      "a company of another reseller",
      { orgId: "alheia", targetUserId: "alheia.admin" },
      /não está entre as que você atende/,
    ],
    ["no reason", { reason: "  " }, /Informe o motivo/],
    ["somebody who does not work there", { targetUserId: "rival.admin" }, /Escolha o usuário/],
  ])("is not asked for with %s", async (_what, request, message) => {
    expect(await outcome(ask(request))).toMatch(message);
  });

  // Each of the three endings needs a request of its own, because an answered or ended one is not
  // reopened.
  it("ends with a refusal, with the client's word, and with the client's change of reseller", async () => {
    const refused = await ask({});
    await answer(refused.id, false);
    expect(await status(refused.id)).toBe("SUPPORT_ACCESS_STATUS_DENIED");
    // The first answer is final, even when the same user wants to turn a refusal into consent.
    expect(await outcome(answer(refused.id, true))).toMatch(/já foi respondido/);

    const ended = await ask({});
    await answer(ended.id, true);
    // The cashier belongs to the shop but may not end the visit; the administrator, on the next
    // line, may.
    expect(await outcome(call(as("caixa"), "POST", `/support-access/${ended.id}/end`))).toMatch(/PERMISSION_DENIED/);
    await call(as("loja.admin"), "POST", `/support-access/${ended.id}/end`);
    expect(await work()).toMatch(/SUPPORT_ACCESS_ENDED/);

    const { id } = await ask({});
    await answer(id, true);
    // The agent gives the client away himself, and his own visit ends with it: mudaRevenda calls
    // endVisits() for the former reseller.
    await call(agent(), "POST", "/orgs/loja/revenda", { orgId: "loja", revendaId: "revenda-b" });
    expect(await work()).toMatch(/SUPPORT_ACCESS_ENDED/);
  });

  it("under a waiver opens at once, and the client's administrators hear of it", async () => {
    // No target user is named, since nobody has to answer; the access starts as active instead of
    // pending.
    expect((await ask({ waiver: true, targetUserId: "" })).status).toBe("SUPPORT_ACCESS_STATUS_ACTIVE");
    expect(await work()).toBe("done");
    expect(inboxOf(as("loja.admin"), "loja.admin")[0].body).toContain("Nota parada");
    // The cashier's inbox stays empty, so the notice goes by rights and not to everyone in the
    // shop.
    expect(inboxOf(as("caixa"), "caixa")).toEqual([]);
  });

  it("stops while the reseller itself is blocked", async () => {
    await ask({ waiver: true, targetUserId: "" });
    const decide = (verb: string) =>
      call(as(`${MAKER}.admin`), "POST", `/orgs/revenda/${verb}`, { orgId: "revenda", reason: "Fraude" });
    // So does its chat, whose script runs in the client's pages.
    const chat = async () =>
      (await call<{ config: ConfigJson }>(as("loja.admin"), "GET", "/config")).config.licenca?.chatJavascriptCode;
    // Both fields are sent because updateSupport replaces both.
    await call(agent(), "POST", "/orgs/revenda-support", { chatJavascriptCode: "<script></script>", supportInfo: "" });
    await decide("block");
    expect([await work(), await chat()]).toEqual([expect.stringMatching(/SUPPORT_ACCESS_ENDED/), ""]);
    await decide("unblock");
    // Blocking pauses the visit and does not end it: after the unblock the same access works again
    // without a new request, and the chat script is back.
    expect([await work(), await chat()]).toEqual(["done", "<script></script>"]);
  });
});

it("a reseller sees and hands on its own clients only", async () => {
  const clients = async (user: string) =>
    (await call<{ orgList: OrgJson[] }>(as(user), "POST", "/orgs/clients/list")).orgList.map(({ id }) => id);
  const hand = (user: string, orgId: string, revendaId: string) =>
    outcome(call(as(user), "POST", `/orgs/${orgId}/revenda`, { orgId, revendaId }));
  expect(await clients("revenda.admin")).toEqual(["loja"]);
  expect(await clients("loja.admin")).toEqual([]);
  expect(await hand("revenda.admin", "alheia", "revenda-a")).toMatch(/não está entre/);
  // The shop exists but has no revenda, so it is refused as an unknown reseller, before the check
  // against a company attending itself.
  expect(await hand("revenda.admin", "loja", "loja")).toMatch(/Não existe uma revenda/);
  expect(await hand("revenda.admin", "loja", "revenda-b")).toBe("done");
  // The lists are compared in order, and the shop must leave one as it enters the other.
  expect([await clients("revenda.admin"), await clients("rival.admin")]).toEqual([[], ["loja", "alheia"]]);
});

it("a client that was handed on while it was blocked is let in by its new reseller", async () => {
  await call(agent(), "POST", "/orgs/loja/block", { orgId: "loja", reason: "Mensalidade" });
  // The handover keeps the block, since only the reseller's fields change; the right to lift it
  // passes to the new reseller.
  await call(agent(), "POST", "/orgs/loja/revenda", { orgId: "loja", revendaId: "revenda-b" });
  expect(await outcome(call(as("rival.admin"), "POST", "/orgs/loja/unblock", { orgId: "loja" }))).toBe("done");
});

describe("a reseller's brand", () => {
  const send = (brand: WhiteLabelJson) =>
    call<{ whiteLabel: WhiteLabelJson }>(agent(), "POST", "/orgs/white-label", brand);
  // The maker's administrator decides unless another user is given. With seenAt left undefined,
  // the check for a newer edition is skipped.
  const review = (decision: string, note = "", user = `${MAKER}.admin`, seenAt?: string) =>
    outcome(
      call(as(user), "POST", "/orgs/revenda/white-label/review", {
        revendaId: "revenda",
        status: `WHITE_LABEL_STATUS_${decision}`,
        note,
        seenAt,
      }),
    );
  // Reads the brand as a client's user receives it at sign-in, and not as the reseller sees it in
  // state().
  const shown = async () =>
    (await call<{ orgLoginModel: OrgLoginModelJson }>(as("loja.admin"), "GET", "/auth/login-data/loja")).orgLoginModel
      .whiteLabel;
  // Gives the name and status of the edition shown to the reseller, then the name in force, or ""
  // when there is none. It needs a brand to have been sent before.
  const state = async () => {
    const { whiteLabel, activeSystemName } = await call<{ whiteLabel: WhiteLabelJson; activeSystemName: string }>(
      agent(),
      "GET",
      "/orgs/white-label",
    );
    return [whiteLabel.systemName, whiteLabel.status?.replace("WHITE_LABEL_STATUS_", ""), activeSystemName];
  };

  it("shows once the maker approves it, and stays while a new edition waits or is refused", async () => {
    await send({ systemName: "Marca A" });
    expect(await shown()).toBeUndefined();
    expect(await review("ACTIVE", "", "revenda.admin")).toMatch(/Somente a fabricante/);
    expect(await review("ACTIVE")).toBe("done");
    expect(await shown()).toMatchObject({ systemName: "Marca A" });

    await send({ systemName: "Marca B" });
    expect(await state()).toEqual(["Marca B", "PENDING_APPROVAL", "Marca A"]);
    // A note of spaces is no reason, and the failed attempt leaves the edition waiting, so the
    // next line can still refuse it.
    expect(await review("REJECTED", "  ")).toMatch(/Informe o motivo/);
    expect(await review("REJECTED", "Nome de terceiros")).toBe("done");
    expect(await state()).toEqual(["Marca B", "REJECTED", "Marca A"]);
    const brand = await shown();
    expect(brand).toMatchObject({ systemName: "Marca A" });
    // The whole brand is searched as text, so the maker's note may not reach clients in any field,
    // nested history included.
    expect(JSON.stringify(brand)).not.toContain("terceiros");

    // The refused edition must not hide what became of the brand in force.
    await review("SUSPENDED", "Denúncia");
    expect(await state()).toEqual(["Marca A", "SUSPENDED", ""]);
  });

  it("is what its address, the authenticator app and the customer portal of its companies name", async () => {
    const brand = { systemName: "Marca A", logoUrl: "https://a.example/l.png", faviconUrl: "https://a.example/f.png" };
    await send({ ...brand, logoSmallUrl: "https://a.example/s.png" });
    await review("ACTIVE");
    expect(await call(as("loja.admin"), "GET", "/orgs/loja/branding")).toMatchObject({
      appName: "Marca A",
      faviconUrl: brand.faviconUrl,
      logoSmallUrl: "https://a.example/s.png",
    });
    const { url } = await call<{ url: string }>(as("loja.admin"), "POST", "/users/security/totp/setup");
    // The path keeps its percent-encoding while searchParams decodes, hence the two spellings of
    // the same name.
    expect([new URL(url).pathname, new URL(url).searchParams.get("issuer")]).toEqual([
      expect.stringMatching(/Marca%20A:/),
      "Marca A",
    ]);
    expect(companyView(as("loja.admin"), {}).platformName).toBe("Marca A");
    // This shop's reseller has no brand, so the default name appears; one reseller's brand must
    // not spill over to another's clients.
    expect(companyView(as("alheia.admin"), {}).platformName).toBe("Orbiva");
  });

  it("is not decided on when another one came while the maker looked", async () => {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
    const seen = (await send({ systemName: "Marca A" })).whiteLabel.history!.at(-1)!.at;
    // Editions are told apart by the time of their last step, so the clock must move; two sent in
    // the same millisecond would look alike.
    vi.setSystemTime(Date.now() + 60_000);
    const next = (await send({ systemName: "Outra" })).whiteLabel.history!.at(-1)!.at;
    vi.useRealTimers();
    // The first edition's time no longer matches the waiting one, so approval is refused and
    // nothing is stored; the time of the second then goes through.
    expect(await review("ACTIVE", "", undefined, seen)).toMatch(/enviou outra marca/);
    expect(await review("ACTIVE", "", undefined, next)).toBe("done");
  });

  it("goes when the maker suspends it, and comes back with an approved edition", async () => {
    await send({ systemName: "Marca A" });
    // The brand is still only a waiting edition, and a suspension acts on one in force.
    expect(await review("SUSPENDED", "Denúncia")).toMatch(/não tem uma marca em vigor/);
    await review("ACTIVE");
    expect(await review("SUSPENDED", "Denúncia")).toBe("done");
    expect(await shown()).toBeUndefined();
    expect(await state()).toEqual(["Marca A", "SUSPENDED", ""]);
    await send({ systemName: "Marca C" });
    // Approval writes the new edition over the suspended brand, so no separate step lifts the
    // suspension.
    await review("ACTIVE");
    expect(await shown()).toMatchObject({ systemName: "Marca C" });
  });

  it.each<[string, WhiteLabelJson]>([
    ["script as its site", { siteUrl: "javascript:alert(1)" }],
    ["a picture that is no web address", { logoUrl: "data:image/svg+xml,<svg onload=alert(1)>" }],
    ["an address with a path as its domain", { domain: "não é domínio" }],
    ["no name", { systemName: " " }],
  ])("is refused with %s", async (_what, brand) => {
    // The row is spread over a valid name, so its one field is what causes the refusal; the last
    // row replaces the name itself.
    expect(await outcome(send({ systemName: "Marca", ...brand }))).toMatch(/INVALID_ARGUMENT/);
  });

  it("belongs to resellers only", async () => {
    // The name is valid, so the refusal comes from resellerOf(), which runs before the brand is
    // checked.
    expect(await outcome(call(as("loja.admin"), "POST", "/orgs/white-label", { systemName: "Minha" }))).toMatch(
      /não é uma revenda/,
    );
  });
});
