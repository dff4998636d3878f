// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { UserJson } from "#schema/user/user_pb.js";
import { GroupService } from "@/modules/identity/users/GroupService";
import { UserService } from "@/modules/identity/shared/UserService";
import { userStatusBadgeHtml } from "@/modules/identity/userStatus";
import { userCellHtml } from "./userCells";
import { useUserCommands } from "./useUserCommands";

/**
 * vi.mock is moved above the imports, so the object its factory returns has to exist by then.
 * vi.hoisted moves it up too; a plain const would still be uninitialised.
 */
const dialogs = vi.hoisted(() => ({ $confirm: vi.fn(), $showMessage: vi.fn(), $alert: vi.fn() }));
vi.mock("@/core/dialogs", () => dialogs);

beforeEach(() => {
  // Each test gets its own store, and the reset removes the answers of the mocks as well as their
  // calls. A test that needs $confirm to answer therefore sets that itself.
  setActivePinia(createPinia());
  vi.resetAllMocks();
});

/**
 * The id serves as the name too, and the organisation is the "loja" that the group test expects
 * back as the third argument.
 */
const user = (id: string, status: NonNullable<UserJson["org"]>["status"] = "USER_STATUS_ACTIVE"): UserJson => ({
  id,
  name: id,
  org: { orgId: "loja", status },
});

describe("cells", () => {
  // Both an empty link and this Gravatar address have to end in initials: "Ana Souza" becomes
  // "AS".
  it.each([
    ["", "AS"],
    ["https://www.gravatar.com/avatar/1", "AS"],
  ])("show initials for the picture %j", (avatarLink, initials) =>
    expect(userCellHtml("name", { name: "Ana Souza", email: "a@x.example", avatarLink })).toContain(
      `>${initials}</span>`,
    ),
  );

  it("hold data as text", () => {
    const html = userCellHtml("name", {
      name: "<img src=x onerror=alert(1)>",
      email: '"><b>',
      avatarLink: '/a"onerror="x',
    })!;
    // The markup is parsed instead of compared as text, since only real elements and attributes
    // matter. The cell has one b of its own, so "b b" finds only one that the email has smuggled
    // in.
    const cell = document.createElement("div");
    cell.innerHTML = html;
    expect(cell.querySelectorAll("[onerror], b b, img[src=x]")).toHaveLength(0);
  });

  it("tell since when somebody is in, where that is known", () => {
    expect(
      userCellHtml("org.status", { org: { status: "USER_STATUS_ACTIVE", join_time: "2026-03-02T12:00:00Z" } }),
    ).toContain("Ingressou em: 02/03/2026");
    // A membership without a date keeps its cell but has no line about joining, while a column
    // without a builder gives undefined.
    expect(userCellHtml("org.status", { org: {} })).not.toContain("Ingressou");
    expect(userCellHtml("email", {})).toBeUndefined();
  });

  it("show a status that nobody knows as it comes", () => {
    expect(userStatusBadgeHtml("NOVO")).toMatch(/title="Desconhecido".*NOVO/);
    expect(userStatusBadgeHtml("USER_STATUS_PENDING", true)).toContain(
      'title="PENDENTE: Aguardando confirmação do convite"',
    );
  });
});

it("the copy of a group leaves the members where they are", () => {
  const groups = new GroupService();
  // The copy must keep the permissions and come out with an empty list of users, though the source
  // has one.
  groups.setRecord({ id: "caixa", name: "Caixa", permissions: { "cadastros.tag.consulta": {} }, users: [{ id: "a" }] });
  groups.cloneRecord();
  expect(groups.record).toMatchObject({ permissions: { "cadastros.tag.consulta": {} }, users: [] });
});

describe("commands", () => {
  // Wires the commands to a real service whose status call is replaced by a spy. With isInFront
  // false, opened answers undefined even though the service still holds a record.
  function open(selected: UserJson[], record: UserJson = {}, isInFront = true) {
    const service = new UserService();
    service.setRecord(record);
    const change = vi.spyOn(service, "changeUserStatus").mockResolvedValue({});
    const opened = () => (isInFront ? service.record : undefined);
    const screen = { selected: () => selected, opened, find: vi.fn(), loadRecords: vi.fn() };
    return { service, change, screen, ...useUserCommands(service, screen) };
  }

  it("act on the one selected row, else on the open record", async () => {
    dialogs.$confirm.mockResolvedValue("confirm");
    const one = open([user("a")], user("aberto"));
    await one.onUserAction("bloquear");
    expect(one.change).toHaveBeenCalledWith("a", "USER_STATUS_BLOCKED");
    // Acting on a selected row refreshes through find, not loadRecords; for the open record below,
    // loadRecords is called.
    expect([one.screen.find.mock.calls.length, one.screen.loadRecords.mock.calls.length]).toEqual([1, 0]);

    // Two selected rows are no single target, so the command falls back to the open record
    // "aberto".
    const several = open([user("a"), user("b")], user("aberto"));
    await several.onUserAction("inativar");
    expect(several.change).toHaveBeenCalledWith("aberto", "USER_STATUS_INACTIVE");
    expect(several.screen.loadRecords).toHaveBeenCalled();

    // With two rows selected and no record in front there is no target left, and no status may
    // change.
    const left = open([user("a"), user("b")], user("aberto"), false);
    await left.onUserAction("inativar");
    expect(left.change).not.toHaveBeenCalled();
  });

  it("ask first, and do nothing after a no", async () => {
    // A no arrives as a rejected promise, which the command has to absorb without leaving loading
    // set.
    dialogs.$confirm.mockRejectedValue("cancel");
    const { service, change, onUserAction } = open([user("a", "USER_STATUS_INACTIVE")]);
    await onUserAction("ativar");
    expect(dialogs.$confirm.mock.calls[0][1]).toMatchObject({ title: "Ativar usuário" });
    expect([change.mock.calls.length, service.loading]).toEqual([0, false]);
  });

  it("tell why they failed, and need somebody to act on", async () => {
    dialogs.$confirm.mockResolvedValue("confirm");
    const { change, onUserAction, service } = open([user("a")]);
    // The message of the rejection is expected behind the fixed prefix, and loading must be false
    // again after the failure.
    change.mockRejectedValue({ message: "Sem permissão" });
    await onUserAction("inativar");
    expect(dialogs.$showMessage).toHaveBeenCalledWith(
      expect.objectContaining({ message: "Erro ao alterar status: Sem permissão", type: "error" }),
    );
    expect(service.loading).toBe(false);
    // Neither a row nor a record with an id is there, so a warning is the last message.
    await open([]).onUserAction("alterarGrupo");
    expect(dialogs.$showMessage).toHaveBeenLastCalledWith({
      message: "Selecione um usuário para realizar a operação",
      type: "warning",
    });
  });

  it("change the group in the company of the membership, and keep the dialog after a failure", async () => {
    const { service, groupChange, onUserAction, confirmUserGroupChange } = open([user("a")]);
    // The first call fails without a message, which leads to "Erro desconhecido"; later calls
    // succeed, so the same dialog can be confirmed again.
    const setGroup = vi.spyOn(service, "setUserGroup").mockRejectedValueOnce({}).mockResolvedValue({});
    await onUserAction("alterarGrupo");
    // No group is chosen yet, so this confirmation must not reach the service.
    await confirmUserGroupChange();
    expect(setGroup).not.toHaveBeenCalled();
    groupChange.groupId = "vendas";
    await confirmUserGroupChange();
    expect(dialogs.$showMessage).toHaveBeenLastCalledWith(
      expect.objectContaining({ message: "Erro ao alterar grupo: Erro desconhecido", type: "error" }),
    );
    // The choice outlives the failure, so the next confirmation sends "vendas" again without a new
    // selection. Only success closes the dialog and empties the group.
    expect(groupChange).toMatchObject({ isOpen: true, groupId: "vendas" });
    await confirmUserGroupChange();
    expect(setGroup).toHaveBeenLastCalledWith("a", "vendas", "loja");
    expect(groupChange).toMatchObject({ isOpen: false, groupId: "" });
  });
});
