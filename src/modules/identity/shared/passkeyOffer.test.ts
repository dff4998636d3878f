// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { offerPasskey } from "./passkeyOffer";

/**
 * Hoisted, because vi.mock factories are lifted above the imports and would otherwise reach these
 * constants before they exist.
 */
const answers = vi.hoisted(() => ({ available: true, failure: undefined as Error | undefined }));
const dialogs = vi.hoisted(() => ({ $confirm: vi.fn(), $alert: vi.fn(), $showMessage: vi.fn() }));
vi.mock("@/core/dialogs", () => dialogs);
// The rest of the module stays real, so a stored passkey and an earlier refusal are read as in the
// application. Only the two functions that need a device are replaced.
vi.mock("../passkeys", async (original) => ({
  ...(await original<object>()),
  isPasskeyAvailable: async () => answers.available,
  registerPasskey: async () => {
    if (answers.failure) throw answers.failure;
  },
}));

beforeEach(() => {
  setActivePinia(createPinia());
  localStorage.clear();
  vi.clearAllMocks();
  Object.assign(answers, { available: true, failure: undefined });
  dialogs.$confirm.mockResolvedValue("confirm");
  // Without this flag offerPasskey returns at once, and the tests that expect silence would prove
  // nothing.
  sessionStorage.setItem("passkey_offer_pending", "1");
});

it("asks once for each sign-in, and never again after a no", async () => {
  dialogs.$confirm.mockRejectedValue("cancel");
  await offerPasskey();
  await offerPasskey();
  // The second call found the flag used up. Setting it again plays a new sign-in, so only the
  // remembered refusal can stop the third call.
  sessionStorage.setItem("passkey_offer_pending", "1");
  await offerPasskey();
  expect(dialogs.$confirm).toHaveBeenCalledOnce();
});

it("stays away where the device has a passkey or cannot have one", async () => {
  localStorage.setItem("passkey", "{}");
  await offerPasskey();
  // With the passkey gone, the missing device support is the one reason left for not asking.
  localStorage.clear();
  answers.available = false;
  sessionStorage.setItem("passkey_offer_pending", "1");
  await offerPasskey();
  expect(dialogs.$confirm).not.toHaveBeenCalled();
});

it.each([
  [undefined, "$showMessage", "ativada neste aparelho"],
  [Object.assign(new Error("no"), { name: "NotAllowedError" }), "$showMessage", "não foi confirmada"],
  [new Error("Sem conexão"), "$alert", "Sem conexão (Error)"],
] as const)("tells how it went: %s", async (failure, dialog, words) => {
  answers.failure = failure;
  await offerPasskey();
  // $showMessage gets its words as `message`, $alert as `text`.
  const { message, text } = dialogs[dialog].mock.lastCall![0];
  expect(message ?? text).toContain(words);
});
