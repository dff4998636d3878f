/*
 * Offers the commands for one user of the register screen and carries them out. `onUserAction`
 * takes a command's name and a user, by default the target: status commands go to `changeStatus`,
 * the rest to a table of handlers. Those that change something on the server pass through
 * `change`, which runs the step, shows its text and then refreshes the screen. The group dialog,
 * the access code and the opened profile are state kept here for the screen to show.
 */
import { computed, reactive, ref } from "vue";
import type { UserJson, UserStatusJson } from "#schema/user/user_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWorks } from "@/core/dialogs/useWork";
import type { UserService } from "@/modules/identity/shared/UserService";
import { statusChange, userStatusInfo } from "@/modules/identity/userStatus";

/** What the commands need of the register screen. */
interface UserScreen {
  selected: () => UserJson[];
  /** The user in the open form; nothing while the list is shown. */
  opened: () => UserJson | undefined;
  find: () => unknown;
  loadRecords: () => unknown;
}

const warn = (message: string) => $showMessage({ message, type: "warning" });
const fail = (message: string) => $showMessage({ message, type: "error" });

/**
 * Keyed by command name: a command found here is a mere change of status and needs no handler of
 * its own.
 */
const statuses: Record<string, UserStatusJson> = {
  inativar: "USER_STATUS_INACTIVE",
  bloquear: "USER_STATUS_BLOCKED",
  ativar: "USER_STATUS_ACTIVE",
};

/** What can be done with a user just now. */
function actionsFor({ id, org, hasAccessCode }: UserJson) {
  const status = org?.status;
  const isPending = status === "USER_STATUS_PENDING";
  // An active user without an access code is offered six of these; a pending one is left with the
  // invitation, the group and, if he has a code, its removal.
  const offered: [command: string, text: string, icon: string, isOffered: boolean][] = [
    ["reenviarConvite", "Reenviar convite", "ri-mail-send-line", isPending],
    ["ativar", "Ativar", "ri-checkbox-circle-line", !isPending && status !== "USER_STATUS_ACTIVE"],
    ["inativar", "Inativar", "ri-close-circle-line", !isPending && status !== "USER_STATUS_INACTIVE"],
    ["bloquear", "Bloquear", "ri-forbid-line", !isPending && status !== "USER_STATUS_BLOCKED"],
    ["alterarGrupo", "Alterar grupo", "ri-group-line", true],
    ["abrirPerfil", "Perfil e senha", "ri-user-line", !isPending],
    [
      "gerarCodigoAcesso",
      hasAccessCode ? "Gerar novo código de acesso" : "Gerar código de acesso",
      "ri-key-2-line",
      !isPending,
    ],
    ["removerCodigoAcesso", "Remover código de acesso", "ri-delete-bin-line", Boolean(hasAccessCode)],
    ["desbloquearLogin", "Desbloquear login", "ri-lock-unlock-line", !isPending],
  ];
  // Without an id there is no user to judge by, so the whole list stays, and `onUserAction`
  // answers the click with a warning.
  return offered.filter(([, , , isOffered]) => !id || isOffered).map(([cmd, text, icon]) => ({ cmd, text, icon }));
}

/** The commands of the user list: status, group, access code and the lock of too many wrong passwords. */
export function useUserCommands(service: UserService, screen: UserScreen) {
  /** The one selected row, else the open record. */
  const target = (): UserJson => {
    const selected = screen.selected();
    // Two selected rows are no single target: then the open record counts, and with none open an
    // empty user, whose missing id stops the command.
    return selected.length === 1 ? selected[0]! : (screen.opened() ?? {});
  };

  /** The list, and with it the open record when that is the one that changed. */
  const refresh = (user: UserJson) => (user.id === service.record.id ? screen.loadRecords() : screen.find());

  const workOnUser = useWorks("", "notice");

  /** Changes a user, tells what `step` answers, and shows him as he is now. */
  const change = (user: UserJson, step: () => Promise<string>, failure: string) =>
    workOnUser(user.id!).run(
      async () => {
        // The step comes first: if it rejects, neither the success message nor the refresh is
        // reached, and the failure text is built from the reason.
        $showMessage({ message: await step(), type: "success" });
        await refresh(user);
      },
      { failed: (reason) => `${failure}: ${reason || "Erro desconhecido"}` },
    );

  async function changeStatus(status: UserStatusJson, user = target()): Promise<void> {
    const { id } = user;
    if (!id) return fail("Usuário não encontrado");
    const { verb, question } = statusChange(status);
    const options = {
      title: `${verb} usuário`,
      confirmButtonText: "Sim",
      cancelButtonText: "Não",
      type: "warning",
    } as const;
    // Asked of the service except for an activation. Its text goes in front of the question; an
    // empty one is filtered out and leaves no stray space.
    const left = status === "USER_STATUS_ACTIVE" ? "" : await service.leftBy(user);
    if (!(await agrees($confirm([left, question].filter(Boolean).join(" "), options)))) return;
    const send = async () => {
      await service.changeUserStatus(id, status);
      return `Status do usuário alterado para ${userStatusInfo(status).label} com sucesso`;
    };
    await change(user, send, "Erro ao alterar status");
  }

  // --- Group

  const groupChange = reactive({ isOpen: false, user: {} as UserJson, groupId: "", search: "" });

  function openGroupChange(user: UserJson) {
    // Group and search start empty, so that a choice made for another user isn't carried over.
    Object.assign(groupChange, { isOpen: true, user, groupId: "", search: "" });
  }

  async function confirmUserGroupChange(): Promise<void> {
    // Read before the call, so that the id and group sent are those of the click even if the
    // dialog changes meanwhile.
    const { user, groupId } = groupChange;
    const { id, org } = user;
    if (!id) return fail("Usuário não encontrado");
    if (!groupId) return warn("Selecione um grupo");
    const send = async () => {
      await service.setUserGroup(id, groupId, org?.orgId);
      return "Grupo do usuário alterado com sucesso";
    };
    // The dialog closes after a success; after a failure it keeps the chosen group for another
    // try.
    if (await change(user, send, "Erro ao alterar grupo"))
      Object.assign(groupChange, { isOpen: false, groupId: "", search: "" });
  }

  /** Id of the user whose profile is open over the list. */
  const profileOf = ref("");

  // --- Access code: shown once, kept nowhere

  const accessCode = reactive({ isOpen: false, code: "", userName: "" });

  async function generateAccessCode(user: UserJson): Promise<void> {
    const create = async () => {
      const code = await service.generateAccessCode(user.id!);
      // Filled inside the step, because `change` receives the text for the message and not the
      // code.
      Object.assign(accessCode, { isOpen: true, code, userName: user.name });
      return "Código de acesso gerado";
    };
    await change(user, create, "Erro ao gerar código de acesso");
  }

  async function removeAccessCode(user: UserJson): Promise<void> {
    const question = `${user.name} deixa de se identificar com o código nos terminais. Remover o código de acesso?`;
    const options = {
      title: "Remover código de acesso",
      confirmButtonText: "Remover",
      cancelButtonText: "Cancelar",
      type: "warning",
    } as const;
    // A refusal ends here, before the server is called.
    if (!(await agrees($confirm(question, options)))) return;
    const remove = async () => {
      await service.removeAccessCode(user.id!);
      return "Código de acesso removido";
    };
    await change(user, remove, "Erro ao remover código de acesso");
  }

  // Both answers count as success: a lock that wasn't there gives another text, not an error.
  const unlock = (user: UserJson) =>
    change(
      user,
      async () =>
        (await service.desbloquearLogin(user.id!))
          ? "Login desbloqueado"
          : "O login deste usuário não estava bloqueado",
      "Erro ao desbloquear o login",
    );

  const resendInvitation = (user: UserJson) =>
    change(
      user,
      async () => {
        await service.invite(user);
        return `Convite reenviado para ${user.email}`;
      },
      "Erro ao reenviar o convite",
    );

  // The handlers rely on `onUserAction` having checked the id, which is why they can use
  // `user.id!`.
  const commands: Record<string, (user: UserJson) => unknown> = {
    alterarGrupo: openGroupChange,
    abrirPerfil: ({ id = "" }) => (profileOf.value = id),
    gerarCodigoAcesso: generateAccessCode,
    removerCodigoAcesso: removeAccessCode,
    desbloquearLogin: unlock,
    reenviarConvite: resendInvitation,
  };

  async function onUserAction(command: string, user = target()): Promise<void> {
    if (!user.id) return warn("Selecione um usuário para realizar a operação");
    // Status commands are looked up first; a name found in neither table does nothing.
    if (statuses[command]) return changeStatus(statuses[command], user);
    await commands[command]?.(user);
  }

  // Follows the selection and the open form as long as the screen's functions read reactive state.
  const actions = computed(() => actionsFor(target()));

  return {
    actions,
    actionsFor,
    groupChange,
    accessCode,
    profileOf,
    onUserAction,
    changeStatus,
    confirmUserGroupChange,
  };
}
