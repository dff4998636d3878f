/*
 * Loads a user into the service's record, lets name, picture and settings be changed there, and
 * stores them on `save`. A chosen picture stays a local file with a preview until then; saving
 * uploads it first, writes its address into the record and sends the record. For the own profile
 * the session store is kept in step with what was stored, and it fills the record when the
 * server's answer holds no user.
 */
import { computed, reactive } from "vue";
import type { UserJson } from "#schema/user/user_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { useLocalPreview } from "@/core/kit/images/useLocalPreview";
import { readRememberedEmail, rememberEmail } from "@/modules/identity/login/remembered";
import { useAppStore, type UserSettings } from "@/core/stores/app";
import { fileAddress, FileManagerService } from "@/core/files/FileManagerService";
import { AuthService } from "@/modules/identity/AuthService";
import { renameStoredPasskey } from "@/modules/identity/passkeys";
import type { UserService } from "@/modules/identity/shared/UserService";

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

  const load = useLoad();

  function takeUser(user?: UserJson) {
    if (user) {
      const model = service.getModel();
      const code = confirmationCode ? { confirmationCode } : {};
      // Later spreads win: the server's fields over the model's, the confirmation code over both.
      // `settings` is merged on its own, because a plain spread would drop the model's settings
      // that the answer leaves out.
      service.setRecord({ ...model, ...user, ...code, settings: { ...model.settings, ...user.settings } });
      onLoaded?.(user);
    } else if (isOwn) fillFromSession();
  }

  async function getUserData(): Promise<void> {
    // With neither a given user nor one in the session there is nothing to ask for.
    if (!shownId) return;
    await load.run(() => service.crudGet(shownId), takeUser, {
      failed: "Os dados não foram carregados.",
      lost: (error) => console.error("Erro ao carregar dados do usuário:", error),
    });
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
    // Repeats until the file uploaded is still the one chosen. If B is chosen while A uploads, A's
    // address is not recorded and the next round uploads B; if the picture is removed meanwhile,
    // the loop ends and the empty `avatarLink` stays.
    while (avatarFile) {
      const file = avatarFile;
      const stored = await new FileManagerService().upload(file, { pathTable: "user_avatar", isPublic: true });
      // Another one may have been chosen meanwhile, or none.
      if (avatarFile !== file) continue;
      service.record.avatarLink = fileAddress(stored);
      avatarFile = undefined;
    }
  }

  const saving = useWork("Erro ao salvar", "notice");

  async function send() {
    // The upload comes first, since it changes `avatarLink`, and `recordChanged` is asked with the
    // new address in place.
    await storeAvatar();
    await service.save({ isUnchanged: !service.recordChanged(), isTypedOn: true });
    // A picture chosen since then waits for the next save.
    if (!avatarFile) release();
    // What was typed meanwhile is not stored yet.
    const { name = "", avatarLink = "", settings } = service.oldRecord;
    // Another user's name must not appear as that of whoever changed it.
    if (isOwn) store.setInfoLogin({ ...store.infoLogin, name, avatarLink, settings: settings as UserSettings });
    $showMessage({ message: "Perfil atualizado com sucesso!", type: "success" });
    onSaved?.();
  }

  async function save(): Promise<void> {
    // A second click while a save is under way is ignored.
    if (saving.isBusy) return;
    // Spaces at the ends don't count: " Jo " has 2 characters and is refused, and so is a missing
    // name, taken as 0.
    if ((service.record.name?.trim().length ?? 0) < MIN_NAME) {
      $showMessage({ title: "Atenção", message: `O nome deve ter pelo menos ${MIN_NAME} caracteres`, type: "warning" });
      return;
    }
    await saving.run(send, { failed: "Ocorreu um erro ao salvar as alterações" });
  }

  /** The server holds the new address already; the next sign-in on this device has to offer it too. */
  function takeEmail(email: string) {
    // Read before the session is overwritten below, because the passkey and the remembered address
    // are both looked up by the old one.
    const before = store.infoLogin.email;
    renameStoredPasskey(before, email);
    if (readRememberedEmail() === before) rememberEmail(email);
    // Both copies get it, so that the address alone doesn't make the record differ from the stored
    // one.
    service.record.email = service.oldRecord.email = email;
    store.setInfoLogin({ ...store.infoLogin, email });
  }

  const resending = useWork("", "notice");

  async function reenviarConfirmacao(): Promise<void> {
    await resending.run(async () => {
      const { data } = await new AuthService().resendConfirmation(service.record.email ?? "");
      $showMessage({ message: data.msg || "E-mail de confirmação reenviado.", type: "success" });
    });
  }

  // `reactive` unwraps the refs, so callers read `isSaving` without `.value`; destructuring the
  // result would cut its values off from later changes.
  return reactive({
    isOwn,
    avatarPreview,
    isSaving: computed(() => saving.isBusy),
    hasFailed: computed(() => Boolean(load.failure)),
    reenviandoConfirmacao: computed(() => resending.isBusy),
    getUserData,
    chooseAvatar,
    removeAvatar,
    save,
    takeEmail,
    reenviarConfirmacao,
  });
}
