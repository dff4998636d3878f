// @vitest-environment happy-dom
import { flushPromises, mount, type VueWrapper } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createMemoryHistory, createRouter, type Router } from "vue-router";
import { useAppStore } from "@/core/stores/app";
import { errorRecord } from "@/core/services/errors";
import { handOver } from "@/core/session/handOver";
import Login from "./Login.vue";

/**
 * `vi.mock` factories are lifted above the imports, so what they use must be lifted too. Each test
 * sets the answers of this one object.
 */
const auth = vi.hoisted(() => ({
  login: vi.fn(),
  loginWithToken: vi.fn(),
  confirmDevice: vi.fn(),
  resendDeviceCode: vi.fn(),
  getDeviceState: vi.fn(),
}));
const signInWithPasskey = vi.hoisted(() => vi.fn());
vi.mock("@/modules/identity/AuthService", () => ({
  AuthService: class {
    /**
     * A constructor that returns an object makes `new` yield that object, so the page calls the
     * very mocks that the tests inspect.
     */
    constructor() {
      return auth;
    }
  },
}));
// The rest of the passkey module stays real, so the page still reads the passkey that a test puts
// in localStorage.
vi.mock("@/modules/identity/passkeys", async (original) => ({ ...(await original<object>()), signInWithPasskey }));
vi.mock("@/core/session/warmUp", () => ({ warmUp() {} }));
vi.mock("@/core/connector/CorvaneService", () => ({ CorvaneService: class {}, mayHaveConnector: () => false }));

/**
 * Two companies with "a" as the default, so that landing in "b" proves that a choice was taken
 * over.
 */
const session = { data: { token: "t", user: { name: "Ana" }, orgs: [{ id: "a" }, { id: "b" }], defaultOrgId: "a" } };
const refusal = (code: string, details: object[] = []) => errorRecord(code, { code, body: { details } });
const passkey = { email: "ana@x.example", credentialId: "c", rpId: "localhost" };

let router: Router;
let page: VueWrapper;

/**
 * Visits the path before mounting, because the page reads the query on arrival. It is attached to
 * the document since focus, which one test checks, works only there. The final flush lets a
 * sign-in that starts by itself run to its end.
 */
async function open(path = "/login") {
  const empty = { template: "<p />" };
  // Empty pages for the route names, so that a link by name can be resolved.
  const named = ["ForgotPassword", "Register", "Confirmacao", "NewPassword"].map((name) => ({
    path: `/${name}`,
    name,
    component: empty,
  }));
  router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: "/login", name: "Login", component: Login }, { path: "/", component: empty }, ...named],
  });
  await router.push(path);
  page = mount(Login, { global: { plugins: [router] }, attachTo: document.body });
  await flushPromises();
}

const field = (name: string) => page.find<HTMLInputElement>(`input[name=${name}]`);
/**
 * Despite the `!`, this is undefined when no button holds the text; tests rely on that to show
 * that a button is absent.
 */
const button = (text: string) => page.findAll("button").find((candidate) => candidate.text().includes(text))!;
/**
 * Joins the texts of all elements with this role; without one it gives the empty text.
 */
const shown = (role: string) =>
  page
    .findAll(`[role=${role}]`)
    .map((message) => message.text())
    .join();

async function signIn(email = "ana@x.example") {
  await field("email").setValue(email);
  await field("password").setValue("secreta");
  await page.find("form").trigger("submit");
  await flushPromises();
}

beforeEach(() => {
  setActivePinia(createPinia());
  localStorage.clear();
  sessionStorage.clear();
  handOver({});
  // Also drops `Once` answers that an earlier test left unused. The default answer of `login` must
  // be set after this, or it would be lost.
  vi.resetAllMocks();
  vi.spyOn(console, "error").mockImplementation(() => {});
  auth.login.mockResolvedValue(session);
});

afterEach(() => {
  // Unmounting lets the page clear its timers, such as the next question about a waiting device.
  page.unmount();
  vi.useRealTimers();
});

describe("arriving", () => {
  it("with a token signs in with it, and leaves nothing of it in the address", async () => {
    // The refusal keeps the visitor on the sign-in page, where the remaining address can be
    // checked.
    auth.loginWithToken.mockRejectedValue(refusal("X"));
    await open("/login?token=abc&redirect=/tags&sessionExpired=true");
    expect(auth.loginWithToken).toHaveBeenCalledExactlyOnceWith("abc");
    expect(router.currentRoute.value.fullPath).toBe("/login?redirect=/tags&sessionExpired=true");
    // The address still says that the session expired, yet the message is not shown to someone who
    // came with a token.
    expect(shown("alert")).not.toContain("expirou");
  });

  // The same stored passkey is used on two visits: after an expired session it only fills in the
  // e-mail, on a plain visit it signs in without a click.
  it("with a passkey enters at once, but not after a session that ended", async () => {
    localStorage.setItem("passkey", JSON.stringify(passkey));
    await open("/login?sessionExpired=true");
    expect(signInWithPasskey).not.toHaveBeenCalled();
    expect(shown("alert")).toContain("Sua sessão expirou. Faça login novamente.");
    expect(field("email").element.value).toBe(passkey.email);
    page.unmount();
    signInWithPasskey.mockResolvedValue(session);
    await open();
    expect(useAppStore().infoLogin.token).toBe("t");
  });

  it("takes the e-mail of the page before rather than the remembered one, and signs in when it brings all", async () => {
    localStorage.setItem("rememberMe", "true");
    localStorage.setItem("rememberedEmail", "outro@x.example");
    handOver({ email: "ana@x.example" });
    await open();
    expect(field("email").element.value).toBe("ana@x.example");
    // An e-mail alone only fills the field; the sign-in starts by itself once a password comes
    // with it.
    expect(auth.login).not.toHaveBeenCalled();
    page.unmount();
    handOver({ email: "ana@x.example", password: "nova" });
    await open();
    expect(auth.login).toHaveBeenCalledExactlyOnceWith("ana@x.example", "nova", "");
  });
});

it("uses what the browser filled in without a word", async () => {
  await open();
  // Writing to the element fires no input event, unlike `setValue`, so the page must read the
  // fields themselves on submit.
  field("email").element.value = "ana@x.example";
  field("password").element.value = "secreta";
  await page.find("form").trigger("submit");
  await flushPromises();
  expect(auth.login).toHaveBeenCalledExactlyOnceWith("ana@x.example", "secreta", "");
});

it("sends one sign-in, however often the button is pressed", async () => {
  // A promise that never settles keeps the first sign-in under way while the second is tried.
  auth.login.mockReturnValue(new Promise(() => {}));
  await open();
  await signIn();
  await signIn();
  expect(auth.login).toHaveBeenCalledOnce();
});

describe("a code", () => {
  it("belongs to the account for which it was asked, and can be sent again after a minute", async () => {
    // Only the interval of the countdown is faked; `flushPromises` needs the other timers to be
    // real.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    auth.login.mockRejectedValue(refusal("TWOFA_REQUIRED"));
    auth.resendDeviceCode.mockResolvedValue({ data: {} });
    await open();
    await signIn();
    expect(shown("status")).toContain("Enviamos um código de verificação para o seu e-mail.");
    // The countdown has just begun at 60, so this click must send nothing.
    await button("Reenviar").trigger("click");
    expect(auth.resendDeviceCode).not.toHaveBeenCalled();
    // Sixty ticks of one second bring the countdown from 60 to 0, which frees the button.
    vi.advanceTimersByTime(60_000);
    await flushPromises();
    await button("Reenviar").trigger("click");
    expect(auth.resendDeviceCode).toHaveBeenCalledExactlyOnceWith("ana@x.example");

    auth.confirmDevice.mockRejectedValue(errorRecord("Código incorreto"));
    await page.find("input").setValue("123456");
    await page.find("form").trigger("submit");
    await flushPromises();
    expect(auth.confirmDevice).toHaveBeenCalledExactlyOnceWith("ana@x.example", "123456");
    expect(shown("alert")).toBe("Código incorreto");
    // A wrong code leaves the person at the code step, ready for another try.
    expect(page.text()).toContain("Confirme que é você");
  });

  it("that was taken though its answer was lost lets the person in at the second try", async () => {
    auth.login.mockRejectedValueOnce(refusal("TWOFA_REQUIRED")).mockResolvedValue(session);
    // The first answer is lost, so the code may have been used up; the second try then hears that
    // it expired. Only this sequence makes the page sign in again instead of showing an error.
    auth.confirmDevice.mockRejectedValueOnce(refusal("NO_RESPONSE")).mockRejectedValue(refusal("CODE_EXPIRED"));
    await open();
    await signIn();
    await page.find("input").setValue("123456");
    // After the first submit `login` still counts one call, the one that asked for the code; the
    // second submit adds the repeated sign-in and makes it two.
    for (const times of [1, 2]) {
      await page.find("form").trigger("submit");
      await flushPromises();
      expect(auth.login).toHaveBeenCalledTimes(times);
    }
    expect(router.currentRoute.value.path).toBe("/");
  });

  it("of the app is not mistaken for the e-mailed one", async () => {
    auth.login.mockRejectedValue(refusal("TWOFA_REQUIRED_TOTP"));
    await open();
    await signIn();
    expect(page.text()).toContain("aplicativo autenticador");
    // An authenticator app makes its own codes, so there is nothing to send again.
    expect(button("Reenviar")).toBeUndefined();
  });
});

describe("the choice of a company", () => {
  // `reason` is the text on the button, and `metadata.orgId` is what the repeated sign-in sends.
  const choose = refusal("TERMINAL_CHOOSE_COMPANY", [
    { reason: "Loja A", metadata: { orgId: "a" } },
    { reason: "Loja B", metadata: { orgId: "b" } },
  ]);

  it("repeats the sign-in by password, and waits where an administrator must agree", async () => {
    auth.login.mockRejectedValueOnce(choose);
    await open();
    await signIn();
    // Set only now, so that the repeated sign-in meets it: choosing a company leads on to the wait
    // for an administrator, and the token "w" is what the page then asks about.
    auth.login.mockRejectedValueOnce(refusal("TERMINAL_AWAITING_AUTHORIZATION", [{ metadata: { token: "w" } }]));
    auth.getDeviceState.mockResolvedValue({ data: { state: "STATE_WAITING" } });
    await button("Loja B").trigger("click");
    await flushPromises();
    // The password typed before the choice is used again, with the company as fourth argument.
    expect(auth.login).toHaveBeenLastCalledWith("ana@x.example", "secreta", "", "b");
    expect(auth.getDeviceState).toHaveBeenCalledWith("w");
    expect(page.text()).toContain("Aguardando autorização");
  });

  it("repeats the sign-in by passkey after one", async () => {
    localStorage.setItem("passkey", JSON.stringify(passkey));
    signInWithPasskey.mockRejectedValueOnce(choose).mockResolvedValueOnce(session);
    // Opening the page already tries the stored passkey, and that first try ends in the choice.
    await open();
    await button("Loja B").trigger("click");
    await flushPromises();
    expect(signInWithPasskey).toHaveBeenLastCalledWith(auth, "b");
    expect(auth.login).not.toHaveBeenCalled();
    // The chosen company wins over the session's default "a".
    expect(useAppStore().currentOrg.id).toBe("b");
  });
});

it("forgets a passkey that the server does not know, and keeps silent about a cancelled one", async () => {
  localStorage.setItem("passkey", JSON.stringify(passkey));
  // Browsers raise `NotAllowedError` when a passkey prompt is dismissed or times out. The page
  // shows no alert and moves the focus to the password.
  signInWithPasskey.mockRejectedValueOnce(Object.assign(new Error("cancelled"), { name: "NotAllowedError" }));
  await open();
  expect(shown("alert")).toBe("");
  expect(document.activeElement).toBe(field("password").element);
  signInWithPasskey.mockRejectedValueOnce(refusal("PASSKEY_NOT_FOUND"));
  await button("Entrar com a digital").trigger("click");
  await flushPromises();
  // A passkey unknown to the server could never work again, so both the stored entry and its
  // button go.
  expect(localStorage.getItem("passkey")).toBeNull();
  expect(button("Entrar com a digital")).toBeUndefined();
});
