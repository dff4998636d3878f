import { SecurityService } from "#schema/user/security_calls.js";
import type { SessionJson, SetDevicePasskeyRequestJson } from "#schema/user/security_pb.js";
import { AuthService } from "#schema/user/auth_calls.js";
import { UserService as calls } from "#schema/user/user_calls.js";
import type {
  DeviceJson,
  EmailChangeConfirmationTargetJson,
  SessaoDoTerminalJson,
  UserJson,
  UserStatusJson,
} from "#schema/user/user_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { getDeviceId } from "@/core/session/device";

interface PasswordChange {
  /** Always that of the person who asks. */
  currentPassword: string;
  newPassword: string;
  repeatedNewPassword: string;
}

/** The users of the current company, and what each keeps for himself. Without a user's id a call is about the own account. */
export class UserService extends BaseCrudService<UserJson> {
  /** Users have no history here: it would show changes made in their other companies. */
  readonly hasHistory = false;
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls: {
        list: calls.listUser,
        get: calls.getUser,
        create: calls.createUser,
        update: calls.updateUser,
        delete: calls.deleteUser,
      },
      entityKey: "user",
      filterModule: "user",
      findGridColumns: [
        { name: "name", caption: "Usuário", width: "*", minWidth: 220 },
        { name: "org.status", caption: "Situação", width: 210, allowSorting: false },
        { name: "org.groupName", caption: "Grupo", width: 180 },
        { name: "lastAccess", caption: "Último acesso", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 150 },
      ],
      findFilters: [{ name: "main", label: "Buscar nome ou e-mail", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): UserJson {
    return {
      name: "",
      email: "",
      phone: "",
      designation: "",
      avatarLink: "",
      org: {},
      settings: { disableAutoFind: false },
    };
  }

  override setModel(user: UserJson): void {
    user.org ??= {};
    user.settings = { disableAutoFind: false, ...user.settings };
  }

  /** Sends the invitation; the user is in once he has accepted. Who has not answered yet gets a new one. */
  async invite({ name, email, org }: UserJson): Promise<UserJson> {
    const request = { user: { name, email }, groupId: org?.groupId };
    return (await this.call(calls.createUser, request, { once: this.once.of("invite", email) })).user ?? {};
  }

  override async crudCreate(user: UserJson = this.record): Promise<{ record: UserJson }> {
    this.setRecord(await this.invite(user));
    return { record: this.record };
  }

  /** What waits for somebody in the company, in one sentence. Nothing is lost where it can't be told. */
  async leftBy({ id = "", name }: UserJson): Promise<string> {
    const { left = [] } = await this.call(calls.leftBehind, { id }).catch(() => ({ left: [] as string[] }));
    return left.length ? `${name} deixa ${left.join("; ")}.` : "";
  }

  override deleteWarning = async ([user]: UserJson[]): Promise<string> => (user?.id ? this.leftBy(user) : "");

  setOrgPadrao(orgId: string) {
    return this.call(calls.setDefaultOrg, { orgId });
  }

  changeUserStatus(id: string, status: UserStatusJson) {
    return this.call(calls.changeUserStatus, { id, status });
  }

  setUserGroup(userId: string, groupId: string, orgId?: string) {
    return this.call(calls.setUserGroup, { userId, groupId, orgId });
  }

  async generateAccessCode(id: string): Promise<string> {
    return (await this.call(calls.generateAccessCode, { id })).accessCode ?? "";
  }

  removeAccessCode(id: string) {
    return this.call(calls.removeAccessCode, { id });
  }

  /** Lets a user try again at once after too many wrong passwords; false when nothing held him up. */
  async desbloquearLogin(id: string, orgId?: string): Promise<boolean> {
    return (await this.call(calls.unlockLogin, { id, orgId })).wasLocked === true;
  }

  /** `password` is asked of a user who switches off his own. */
  setTwoFactor(enabled: boolean, userId?: string, password?: string) {
    return this.call(SecurityService.setTwoFactor, { enabled, userId, password });
  }

  setRequireAuthorizedDevice(enabled: boolean, userId: string) {
    return this.call(SecurityService.setRequireAuthorizedDevice, { enabled, userId });
  }

  async listDevices(userId?: string): Promise<DeviceJson[]> {
    return (await this.call(SecurityService.listDevices, { userId })).devices ?? [];
  }

  revokeDevice(deviceId: string, userId?: string) {
    return this.call(SecurityService.revokeDevice, { deviceId, userId });
  }

  authorizeDevice(deviceId: string, userId: string, alias?: string) {
    return this.call(SecurityService.authorizeDevice, { deviceId, userId, alias });
  }

  async listSessions(userId?: string): Promise<SessionJson[]> {
    return (await this.call(SecurityService.listSessions, { userId })).sessions ?? [];
  }

  /** Ends a session; without its id, all but the current one. */
  endSession(sessionId?: string, userId?: string) {
    return this.call(SecurityService.endSession, { sessionId, userId });
  }

  /** Which of the sessions that this shared terminal holds are still in force. */
  async confereSessoesDoTerminal(sessoes: SessaoDoTerminalJson[]) {
    return (await this.call(calls.confereSessoesDoTerminal, { sessoes, deviceId: getDeviceId() })).sessoes ?? [];
  }

  /** Goes on at this till as somebody who has a session there. */
  changeOperator(userId: string, sessionId: string, accessCode: string) {
    return this.call(AuthService.changeOperator, { userId, sessionId, accessCode });
  }

  setupTotp() {
    return this.call(SecurityService.setupTotp, {});
  }

  confirmTotp(code: string) {
    return this.call(SecurityService.confirmTotp, { code });
  }

  disableTotp(password: string) {
    return this.call(SecurityService.disableTotp, { password });
  }

  setDevicePasskey(passkey: SetDevicePasskeyRequestJson) {
    return this.call(SecurityService.setDevicePasskey, passkey);
  }

  async getPendingEmailChange() {
    return (await this.call(calls.getPendingEmailChange, {})).emailChangeRequest;
  }

  async requestEmailChange(newEmail: string, confirmNewEmail: string) {
    return (await this.call(calls.requestEmailChange, { newEmail, confirmNewEmail })).emailChangeRequest;
  }

  async confirmEmailChange(target: EmailChangeConfirmationTargetJson, code: string) {
    return (await this.call(calls.confirmEmailChange, { target, code })).emailChangeRequest;
  }

  changePassword(passwords: PasswordChange, userId?: string) {
    return this.call(SecurityService.changePassword, { ...passwords, userId });
  }
}
