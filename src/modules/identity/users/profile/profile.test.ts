// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createApp } from "vue";
import { readRememberedEmail, rememberEmail } from "@/modules/identity/login/remembered";
import { useAppStore } from "@/core/stores/app";
import { FileManagerService } from "@/core/files/FileManagerService";
import { getStoredPasskey } from "@/modules/identity/passkeys";
import { UserService } from "@/modules/identity/shared/UserService";
import { useOwnDevices } from "./useOwnDevices";
import { useProfile, type ProfileOptions } from "./useProfile";
import { useSecondFactor } from "./useSecondFactor";

/**
 * Created in vi.hoisted because the mock factory below runs before the ordinary constants of the
 * module exist.
 */
const dialogs = vi.hoisted(() => ({ $confirm: vi.fn(), $showMessage: vi.fn(), $alert: vi.fn() }));
vi.mock("@/core/dialogs", () => dialogs);

let service: UserService;
beforeEach(() => {
  // Takes the dialogs' answers away as well as their recorded calls, so a test that needs a yes or
  // a no must set it itself.
  vi.resetAllMocks();
  setActivePinia(createPinia());
  // The session belongs to Helena in each test; a profile opened without a `userId` is therefore
  // hers. The Pinia must be active before the store is asked for.
  useAppStore().setInfoLogin({ token: "t", userId: "helena", name: "Helena", email: "helena@x.example" });
  service = new UserService();
});

/** As the screen opens it: the picture's preview goes with its screen. */
function openProfile(options: Partial<ProfileOptions> = {}) {
  // useProfile has to run inside the setup of a component for its lifecycle hooks to find one.
  // mount runs setup synchronously, so `profile` is assigned by the time it is returned.
  let profile!: ReturnType<typeof useProfile>;
  createApp({ setup: () => ((profile = useProfile({ service, ...options })), () => null) }).mount(
    document.createElement("div"),
  );
  return profile;
}

describe("the profile", () => {
  it("of another user leaves the session's own name alone", async () => {
    vi.spyOn(service, "crudGet").mockResolvedValue({ id: "bruno", name: "Bruno" });
    vi.spyOn(service, "crudUpdate").mockImplementation(async () => ({ record: service.record }));
    // The order counts. The same record is saved first as another user's, which must leave
    // "Helena", and then as the own, which renames the session for good.
    for (const [userId, shown] of [
      ["bruno", "Helena"],
      [undefined, "Bruno"],
    ] as const) {
      const profile = openProfile({ userId });
      await profile.getUserData();
      await profile.save();
      expect(useAppStore().infoLogin.name).toBe(shown);
    }
  });

  it("shows what the session knows only as the own", async () => {
    // The server has no record to give, so any name that shows must come from the session.
    vi.spyOn(service, "crudGet").mockResolvedValue(undefined);
    await openProfile({ userId: "bruno" }).getUserData();
    // Helena's name must not appear in Bruno's profile.
    expect(service.record.name).toBe("");
    await openProfile().getUserData();
    expect(service.record).toMatchObject({ name: "Helena", settings: { disableAutoFind: false } });
  });

  it("keeps what is typed while it is saved", async () => {
    service.setRecord({ id: "helena", name: "Helena" });
    service.record.designation = "Gerente";
    vi.spyOn(service, "crudUpdate").mockImplementation(async () => {
      // The reply is copied before the phone is typed and so lacks it. Taking the reply over as
      // the whole record would lose the number.
      const stored = { ...service.record };
      service.record.phone = "3133334444";
      return { record: stored };
    });
    await openProfile().save();
    expect(service.record).toMatchObject({ designation: "Gerente", phone: "3133334444" });
    // The phone has not been stored yet, so the record must still count as changed.
    expect(service.recordChanged()).toBe(true);
  });

  it("stores the picture that was chosen last, also during a save", async () => {
    service.setRecord({ id: "helena", name: "Helena" });
    vi.spyOn(service, "crudUpdate").mockImplementation(async () => ({ record: { ...service.record } }));
    const profile = openProfile();
    const picture = (name: string) => new File(["x"], name, { type: "image/png" });
    const upload = vi.spyOn(FileManagerService.prototype, "upload").mockImplementation(async ({ name }) => {
      // Chooses another picture while the first is on its way, as a user might during a slow
      // upload.
      if (name === "first.png") profile.chooseAvatar(picture("second.png"));
      return { link: `https://x.example/${name}` };
    });
    profile.chooseAvatar(picture("first.png"));
    await profile.save();
    // One upload for each picture: the late choice must be sent by the same save.
    expect(upload).toHaveBeenCalledTimes(2);
    // Read from `oldRecord`, the state known as stored, so the second link has to have been saved
    // and not just shown.
    expect(service.oldRecord.avatarLink).toBe("https://x.example/second.png");
  });

  it("takes a new e-mail along to the next sign-in on this device", () => {
    const passkey = { credentialId: "c", rpId: "localhost" };
    localStorage.setItem("passkey", JSON.stringify({ ...passkey, email: "helena@x.example" }));
    rememberEmail("helena@x.example");
    // One call must bring both places up to date: the passkey, whose other fields stay as they
    // were, and the remembered e-mail.
    openProfile().takeEmail("martins@x.example");
    expect(getStoredPasskey()).toEqual({ ...passkey, email: "martins@x.example" });
    expect(readRememberedEmail()).toBe("martins@x.example");
  });

  it("is not saved under a name of two letters", async () => {
    const save = vi.spyOn(service, "save");
    // Four characters with the spaces, but only two letters: the spaces must not help the name
    // over the limit.
    service.setRecord({ id: "helena", name: " Lu " });
    await openProfile().save();
    expect(save).not.toHaveBeenCalled();
    expect(dialogs.$showMessage).toHaveBeenCalledWith(expect.objectContaining({ title: "Atenção", type: "warning" }));
  });
});

describe("the second factor", () => {
  it("goes back to the server's state when it cannot be switched on", async () => {
    vi.spyOn(service, "setTwoFactor").mockRejectedValue({ message: "Fora do ar" });
    const factor = useSecondFactor(service, vi.fn());
    // The switch has already moved when its handler runs; the test does that by hand.
    factor.twoFactorEnabled.value = true;
    await factor.onToggleTwoFactor(true);
    expect(factor.twoFactorEnabled.value).toBe(false);
  });

  it("is switched off with the password only; a wrong one leaves the dialog open", async () => {
    // The first password is refused, any later one accepted, so the same input can be sent twice.
    const set = vi
      .spyOn(service, "setTwoFactor")
      .mockRejectedValueOnce({ message: "Senha incorreta." })
      .mockResolvedValue({});
    const factor = useSecondFactor(service, vi.fn());
    factor.takeSettings({ securitySettings: { twoFactorAuthEnabled: true } });
    // Switching off only asks for the password; nothing goes to the server yet.
    await factor.onToggleTwoFactor(false);
    expect(set).not.toHaveBeenCalled();
    factor.twoFactorDisable.value.password = "segredo";
    await factor.disableTwoFactor();
    // After the refusal the factor still counts as active, because the server has not switched it
    // off.
    expect([factor.twoFactorDisable.value.isOpen, factor.twoFactorActive.value]).toEqual([true, true]);
    await factor.disableTwoFactor();
    expect([factor.twoFactorDisable.value.isOpen, factor.twoFactorActive.value]).toEqual([false, false]);
    // The second argument stays undefined here, and the password goes third.
    expect(set).toHaveBeenLastCalledWith(false, undefined, "segredo");
  });

  it("by app: a failed start closes the dialog, a wrong code keeps it with what was typed", async () => {
    // The first start fails with an error that has no message, which must not break the handling
    // either.
    const setup = vi
      .spyOn(service, "setupTotp")
      .mockRejectedValueOnce({})
      .mockResolvedValue({ secret: "ABC", url: "otpauth://totp/x?secret=ABC" });
    const confirm = vi.spyOn(service, "confirmTotp").mockRejectedValue({ message: "Código incorreto." });
    const factor = useSecondFactor(service, vi.fn());
    await factor.onToggleTotp(true);
    expect([factor.totpSetup.value.isOpen, factor.totpEnabled.value]).toEqual([false, false]);

    await factor.onToggleTotp(true);
    expect(setup).toHaveBeenCalledTimes(2);
    // The otpauth address arrives as a picture, ready once the toggle has been awaited.
    expect(factor.totpSetup.value.qr).toMatch(/^data:image\/png/);
    // No code has been typed, so the server must not be asked.
    await factor.confirmTotp();
    expect(confirm).not.toHaveBeenCalled();
    factor.totpSetup.value.code = "123456";
    await factor.confirmTotp();
    // `busy` has to fall back to false, or the user could not try another code.
    expect(factor.totpSetup.value).toMatchObject({ isOpen: true, code: "123456", busy: false });
  });
});

describe("devices", () => {
  // Only the first is the device in use, and the other two come without a name.
  const rows = [{ id: "a", name: "Chrome", current: true }, { id: "b" }, { id: "c" }];

  it("removed together report how each ended, and are loaded again", async () => {
    const list = vi.spyOn(service, "listDevices").mockResolvedValue(rows);
    vi.spyOn(service, "revokeDevice").mockImplementation(async (id) => {
      // Fails for one device only, with a plain object that carries a message.
      if (id === "b") throw { message: "Sem conexão" };
      return {};
    });
    // The first question is cancelled, the later ones are confirmed.
    dialogs.$confirm.mockRejectedValueOnce("cancel").mockResolvedValue("confirm");
    const devices = useOwnDevices(service);
    await devices.loadDevices();
    devices.deviceSelection.value = { a: true, b: true };

    await devices.confirmRevokeSelectedDevices();
    // After a cancel the ticks remain, and the one list call is that of loadDevices.
    expect(devices.ticked.value).toHaveLength(2);
    expect(list).toHaveBeenCalledTimes(1);

    await devices.confirmRevokeSelectedDevices();
    // Two are ticked, and "incluindo este" appears because `a` is the current device.
    expect(dialogs.$confirm.mock.lastCall![0]).toMatch(/^Remover 2 dispositivo\(s\), incluindo este/);
    // One failure among two is enough for the type "error", though the other device was removed.
    expect(dialogs.$showMessage).toHaveBeenLastCalledWith({
      message: "1 removido(s); 1 não: Sem conexão",
      type: "error",
    });
    // The ticks are gone and the list was fetched a second time, even after a partial failure.
    expect([devices.ticked.value.length, list.mock.calls.length]).toEqual([0, 2]);
  });

  it("without a name are called unknown", async () => {
    vi.spyOn(service, "revokeDevice").mockResolvedValue({});
    vi.spyOn(service, "listDevices").mockResolvedValue([]);
    dialogs.$confirm.mockResolvedValue("confirm");
    // The row has nothing but an id; the cast lets it pass as a full one.
    await useOwnDevices(service).confirmRevokeDevice({ id: "b" } as never);
    expect(dialogs.$confirm.mock.calls[0][0]).toBe('Remover o dispositivo "desconhecido"?');
  });
});
