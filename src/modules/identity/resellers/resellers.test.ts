// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { effectScope } from "vue";
import type { OrgJson } from "#schema/org/org_pb.js";
import { useAlertStore } from "@/core/stores/alert";
import { useConfirmStore } from "@/core/stores/confirm";
import { useNoticeStore } from "@/core/stores/notice";
import type { OrgService } from "@/modules/identity/shared/OrgService";
import type { AccessOutcome } from "@/modules/identity/resellers/supportEntry";
import type { SupportAccessService } from "@/modules/identity/resellers/SupportAccessService";
import { clientState, lastAccess, selectedClient } from "./clients";
import { useClientCommands } from "./useClientCommands";
import { useSupportRequest } from "./useSupportRequest";

// New stores keep notices and alerts of one case out of the next, and fake timers let the polling
// run without real waiting.
beforeEach(() => {
  setActivePinia(createPinia());
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

describe("a request for support access", () => {
  /** Answers by turn; the last one stays. */
  function start(first: string, ...later: (string | Error)[]) {
    const requestStatus = vi.fn(async () => {
      // Answers are used up until one is left, which is then repeated, so extra polls still get an
      // answer.
      const answer = later.length > 1 ? later.shift()! : later[0];
      if (answer instanceof Error) throw answer;
      return { status: `SUPPORT_ACCESS_STATUS_${answer}` };
    });
    const requestAccess = vi.fn(async () => ({ id: "p1", status: `SUPPORT_ACCESS_STATUS_${first}` }));
    const end = vi.fn(async () => ({}));
    const finish = vi.fn<(outcome: AccessOutcome) => void>();
    const service = { requestAccess, requestStatus, end } as unknown as SupportAccessService;
    const scope = effectScope();
    // The scope stands in for a component and owns the effects that the composable creates.
    const request = scope.run(() => useSupportRequest(service, "org1", finish))!;
    // The spaces around the reason are deliberate: the request is expected to carry "Nota parada".
    Object.assign(request.form, { targetUserId: "u1", reason: "  Nota parada " });
    return { ...request, requestAccess, requestStatus, end, finish, scope };
  }
  // The async variant also lets promises settle between timers, which polling needs, as each
  // answer arrives through one.
  const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

  it.each<[string, (string | Error)[], AccessOutcome]>([
    ["granted after a lost answer", ["PENDING", new Error("rede"), "ACTIVE"], "granted"],
    ["refused", ["DENIED"], "denied"],
    ["never answered", ["PENDING", "EXPIRED"], "expired"],
  ])("waits until it is %s", async (_how, later, outcome) => {
    const { request, requestStatus, finish } = start("PENDING", ...later);
    const polls = later.length;
    await request();
    // One poll is due every three seconds. With three answers nothing may be finished after 8
    // seconds, and the ninth brings the outcome. The network error takes up a turn without ending
    // the wait.
    await seconds(3 * polls - 1);
    expect(finish).not.toHaveBeenCalled();
    await seconds(1);
    expect(finish).toHaveBeenCalledExactlyOnceWith(outcome);
    // Thirty more seconds bring no further poll, so the outcome has stopped the timer.
    await seconds(30);
    expect(requestStatus).toHaveBeenCalledTimes(polls);
  });

  it("goes in at once when the answer is there, and asks only once at a time", async () => {
    const { request, requestAccess, requestStatus, finish } = start("ACTIVE");
    // The second call starts while the first is still under way and must not send anything.
    await Promise.all([request(), request()]);
    await seconds(10);
    expect(requestAccess).toHaveBeenCalledExactlyOnceWith({ orgId: "org1", targetUserId: "u1", reason: "Nota parada" });
    expect(finish).toHaveBeenCalledExactlyOnceWith("granted");
    expect(requestStatus).not.toHaveBeenCalled();
  });

  it("is sent when it is complete, under a waiver without a user", async () => {
    const { form, request, requestAccess } = start("ACTIVE");
    // Spaces alone do not count as a reason.
    form.reason = " ";
    await request();
    expect(requestAccess).not.toHaveBeenCalled();
    Object.assign(form, { reason: "Urgente", waiver: true });
    await request();
    // The form still holds the user "u1", but under a waiver the request goes out with an empty
    // one.
    expect(requestAccess).toHaveBeenCalledWith({ orgId: "org1", targetUserId: "", reason: "Urgente", waiver: true });
  });

  // The two halves differ in what is known when the user gives up. In the first the id "p1" has
  // arrived and the access can be ended at once; in the second it comes later, so the ending has
  // to follow the answer.
  it("is taken back when the user gives up, even before the server has answered", async () => {
    const waiting = start("PENDING", "PENDING");
    await waiting.request();
    waiting.giveUp();
    expect(waiting.end).toHaveBeenCalledWith("p1");
    const early = start("ACTIVE");
    const sending = early.request();
    early.giveUp();
    await sending;
    expect(early.end).toHaveBeenCalledWith("p1");
    // The server did say ACTIVE, yet the user had given up by then, so the outcome is "empty" and
    // not "granted".
    expect(early.finish).toHaveBeenCalledExactlyOnceWith("empty");
  });
});

describe("commands on a client", () => {
  // What the server returns when company "a" is read again. It differs from the open record, which
  // shows whether that one was replaced.
  const fresh: OrgJson = { id: "a", orgCodinome: "Loja A", status: "STATUS_BLOCKED" };
  // A default value applies only to undefined, so null is what says that nothing is selected; the
  // screen below turns it back into undefined.
  function start(selected: OrgJson | null = { id: "a", orgCodinome: "Loja A" }) {
    const service = {
      record: { id: "a" } as OrgJson,
      setRecord: vi.fn(),
      crudListByIds: vi.fn(async (ids: string[]) => (ids[0] === "a" ? [fresh] : [])),
      reviewWhiteLabel: vi.fn(async () => ({})),
      transfereRevenda: vi.fn(async () => "Feito"),
      bloqueia: vi.fn(async () => ({})),
      desbloqueia: vi.fn(async () => ({})),
      alteraCodigo: vi.fn(async () => "novo-codigo"),
    };
    const screen = { selected: () => selected ?? undefined, refreshRow: vi.fn(), drop: vi.fn() };
    return { service, screen, ...useClientCommands(service as unknown as OrgService, screen) };
  }
  const notice = () => useNoticeStore().notices.at(-1)?.message;

  it("a refusal of the brand needs a reason, an approval none", async () => {
    const { service, brand, reviewBrand } = start();
    brand.note = "  ";
    await reviewBrand("WHITE_LABEL_STATUS_REJECTED");
    expect(service.reviewWhiteLabel).not.toHaveBeenCalled();
    expect(notice()).toBe("Informe o motivo ao rejeitar ou suspender.");
    await reviewBrand("WHITE_LABEL_STATUS_ACTIVE");
    // The note of two spaces arrives as an empty text, which is enough for an approval.
    expect(service.reviewWhiteLabel).toHaveBeenCalledWith("a", "WHITE_LABEL_STATUS_ACTIVE", "", undefined);
  });

  it("a transfer touches the open record only when it is that company", async () => {
    // Company "b" is selected while "a" is the open record, so the transfer must leave the record
    // alone and only drop the row of "b".
    const { service, screen, transfer, openTransfer, confirmTransfer } = start({ id: "b" });
    openTransfer();
    transfer.revendaId = "r2";
    await confirmTransfer();
    expect(service.transfereRevenda).toHaveBeenCalledWith("b", "r2");
    expect(service.setRecord).not.toHaveBeenCalled();
    expect(screen.drop).toHaveBeenCalledWith("b");
    expect(transfer.isOpen).toBe(false);
  });

  it("a failed block keeps the dialog and what was typed", async () => {
    const { service, block, openBlock, confirmBlock } = start();
    openBlock();
    block.reason = " Atraso ";
    // Only the first call fails; the second falls back to the mock's normal answer.
    service.bloqueia.mockRejectedValueOnce(new Error("Sem rede"));
    await confirmBlock();
    expect(useAlertStore().message).toBe("Sem rede");
    // The reason keeps its spaces in the dialog, as it is trimmed only for sending, and saving is
    // false again so that the user can retry.
    expect(block).toMatchObject({ isOpen: true, reason: " Atraso ", saving: false });
    await confirmBlock();
    expect(service.bloqueia).toHaveBeenLastCalledWith("a", "Atraso");
    // After the block the company is read again, and as it is the open record, it is replaced by
    // the fresh one.
    expect(service.setRecord).toHaveBeenCalledWith(fresh);
  });

  it("an unblock asks first, and does nothing without a company", async () => {
    await start(null).unblock();
    expect(useConfirmStore().visible).toBe(false);
    const { service, unblock } = start();
    // Not awaited yet, because the promise settles only once the question has been answered below.
    const asked = unblock();
    expect(useConfirmStore().message).toBe("Desbloquear Loja A? Os usuários voltam a entrar.");
    useConfirmStore().settle("cancel");
    await asked;
    expect(service.desbloqueia).not.toHaveBeenCalled();
  });

  it("a new code is sent trimmed, and shown as stored", async () => {
    const { service, code, changeCode } = start();
    code.value = " Novo Código ";
    await changeCode();
    expect(service.alteraCodigo).toHaveBeenCalledWith("a", "Novo Código");
    // The server turned "Novo Código" into "novo-codigo", and its answer, not the typed text, must
    // reach the record, the field and the notice.
    expect([service.record.identification, code.value, notice()]).toEqual([
      "novo-codigo",
      "novo-codigo",
      "Código alterado para novo-codigo",
    ]);
  });
});

// Entries without an id are passed over: the empty first selection gives way to "s", and a list
// holding only an empty row leaves no company at all. An index of -1 finds no row, so the open
// record is used.
it.each<[string, Partial<Parameters<typeof selectedClient>[0]>, string | undefined]>([
  ["the selected row", { selected: [{}, { id: "s" }], list: [{ id: "l" }], record: { id: "r" } }, "s"],
  ["the current row", { list: [{ id: "l" }], record: { id: "r" } }, "l"],
  ["the open record", { list: [{ id: "l" }], currentIndex: -1, record: { id: "r" } }, "r"],
  ["none", { list: [{}] }, undefined],
])("commands go to %s", (_which, given, id) => {
  expect(selectedClient({ selected: [], list: [], currentIndex: 0, record: {}, ...given })?.id).toBe(id);
});

it("tells how a client stands", () => {
  const today = new Date("2026-03-20T09:00:00-03:00");
  // 02:00 UTC on 20 March is still 23:00 on the 19th at three hours behind UTC, so this counts as
  // yesterday although only ten hours have passed.
  expect(lastAccess({ lastAccess: "2026-03-20T02:00:00Z" }, today)).toEqual({ text: "Ontem", isQuiet: false });
  // From 10 February to 20 March are 18 + 20 = 38 days, more than the 30 after which a client
  // counts as quiet.
  expect(lastAccess({ lastAccess: "2026-02-10T15:00:00Z" }, today)).toEqual({ text: "Há 38 dias", isQuiet: true });
  expect(lastAccess({}, today).text).toBe("Nunca entrou");
  // Reasons without a releasedAt mean the review is still open, and that takes precedence over the
  // active status.
  expect(clientState({ status: "STATUS_ACTIVE", signupReview: { reasons: ["CNPJ repetido"] } }).text).toBe(
    "Em análise",
  );
});
