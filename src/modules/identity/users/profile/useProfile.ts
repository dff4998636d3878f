import { reactive, ref } from "vue";
import type { UserJson } from "#schema/user/user_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLocalPreview } from "@/core/kit/images/useLocalPreview";
import { readRememberedEmail, rememberEmail } from "@/modules/identity/login/remembered";
import { useAppStore, type UserSettings } from "@/core/stores/app";
import { fileAddress, FileManagerService } from "@/core/files/FileManagerService";
import { AuthService } from "@/modules/identity/AuthService";
import { renameStoredPasskey } from "@/modules/identity/passkeys";
import type { UserService } from "@/modules/identity/shared/UserService";
import { getErrorMessage } from "@/core/services/errors";

const MIN_NAME = 3;

export interface ProfileOptions {
  service: UserService;
  /** Another user's profile; missing: the own. */
  userId?: string;
  confirmationCode?: string;
  onLoaded?: (user: UserJson) => void;
  onSaved?: () => void;
}

/** The profile's card: name, picture and settings. */
export function useProfile({ service, userId, confirmationCode, onLoaded, onSaved }: ProfileOptions) {
  const store = useAppStore();
  const isOwn = !userId || userId === store.infoLogin.userId;
  const shownId = userId || store.infoLogin.userId;

  /** What the session knows serves until the server answers. */
  function fillFromSession() {
    const { userId: id, name, email, avatarLink, settings } = store.infoLogin;
    service.setRecord({
      id,
      name,
      email,
      avatarLink,
      settings: { disableAutoFind: settings?.disableAutoFind ?? false },
    });
  }

  const hasFailed = ref(false);

  async function getUserData(): Promise<void> {
    if (!shownId) return;
    hasFailed.value = false;
    try {
      const user = await service.crudGet(shownId);
      if (user) {
        const model = service.getModel();
        const code = confirmationCode ? { confirmationCode } : {};
        service.setRecord({ ...model, ...user, ...code, settings: { ...model.settings, ...user.settings } });
        onLoaded?.(user);
      } else if (isOwn) fillFromSession();
    } catch (error) {
      console.error("Erro ao carregar dados do usuário:", error);
      hasFailed.value = true;
    }
  }

  // --- Picture: it is stored with the rest of the profile, so that "Salvar" decides

  const { preview: avatarPreview, show, release } = useLocalPreview();
  let avatarFile: File | undefined;

  function chooseAvatar(file: File) {
    avatarFile = file;
    show(file);
  }

  function removeAvatar() {
    avatarFile = undefined;
    release();
    service.record.avatarLink = "";
  }

  async function storeAvatar() {
    if (!avatarFile) return;
    const stored = await new FileManagerService().upload(avatarFile, { pathTable: "user_avatar", isPublic: true });
    service.record.avatarLink = fileAddress(stored);
    avatarFile = undefined;
  }

  const isSaving = ref(false);

  async function save(): Promise<void> {
    if (isSaving.value) return;
    if ((service.record.name?.trim().length ?? 0) < MIN_NAME) {
      $showMessage({ title: "Atenção", message: `O nome deve ter pelo menos ${MIN_NAME} caracteres`, type: "warning" });
      return;
    }
    isSaving.value = true;
    try {
      await storeAvatar();
      await service.save({ isUnchanged: !service.recordChanged(), isTypedOn: true });
      release();
      // What was typed meanwhile is not stored yet.
      const { name = "", avatarLink = "", settings } = service.oldRecord;
      // Another user's name must not appear as that of whoever changed it.
      if (isOwn) store.setInfoLogin({ ...store.infoLogin, name, avatarLink, settings: settings as UserSettings });
      $showMessage({ message: "Perfil atualizado com sucesso!", type: "success" });
      onSaved?.();
    } catch (error) {
      const message = getErrorMessage(error, "Ocorreu um erro ao salvar as alterações");
      $showMessage({ title: "Erro ao salvar", message, type: "error" });
    } finally {
      isSaving.value = false;
    }
  }

  /** The server holds the new address already; the next sign-in on this device has to offer it too. */
  function takeEmail(email: string) {
    const before = store.infoLogin.email;
    renameStoredPasskey(before, email);
    if (readRememberedEmail() === before) rememberEmail(email);
    service.record.email = service.oldRecord.email = email;
    store.setInfoLogin({ ...store.infoLogin, email });
  }

  const reenviandoConfirmacao = ref(false);

  async function reenviarConfirmacao(): Promise<void> {
    reenviandoConfirmacao.value = true;
    try {
      const { data } = await new AuthService().resendConfirmation(service.record.email ?? "");
      $showMessage({ message: data.msg || "E-mail de confirmação reenviado.", type: "success" });
    } catch (error) {
      $showMessage({ message: getErrorMessage(error), type: "error" });
    } finally {
      reenviandoConfirmacao.value = false;
    }
  }

  return reactive({
    isOwn,
    avatarPreview,
    isSaving,
    hasFailed,
    reenviandoConfirmacao,
    getUserData,
    chooseAvatar,
    removeAvatar,
    save,
    takeEmail,
    reenviarConfirmacao,
  });
}
