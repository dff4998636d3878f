// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AuthService } from "./AuthService";
import {
  fromBase64Url,
  getStoredPasskey,
  registerPasskey,
  removeDevicePasskey,
  signInWithPasskey,
  toBase64Url,
} from "./passkeys";

/**
 * Vitest lifts vi.mock above the imports, so the object its factory uses has to be hoisted too.
 * Tests change machineId on this shared object.
 */
const connector = vi.hoisted(() => ({ machineId: "" }));
vi.mock("@/core/connector/CorvaneService", () => ({
  CorvaneService: class {
    /**
     * Reads the id when called, so a test can change it between two sign-ins of the same service.
     */
    idDaMaquina = async () => connector.machineId;
  },
}));

/**
 * Answers by path; a path without an entry gets an empty object. Entries are not cleared between
 * tests, so a test that depends on one sets it itself.
 */
const answers: Record<string, object> = {};
const sent: [path: string, body: object][] = [];
let auth: AuthService;

// The fixed deviceId makes the request bodies predictable, and the shared list of sent requests is
// emptied in place because it is a constant.
beforeEach(() => {
  localStorage.clear();
  localStorage.setItem("deviceId", "d1");
  connector.machineId = "";
  sent.length = 0;
  auth = new AuthService();
  // Replaces the request on this one instance, so path and body are recorded and nothing goes over
  // the network. The verb is ignored, which lets calls by "POST" and "post" be checked alike.
  auth.request = (async (path: string, _verb: string, body: object) => {
    sent.push([path, body]);
    return { data: answers[path] ?? {} };
  }) as AuthService["request"];
});

// The domain's company is a window global; left behind, it would add an orgId to the bodies of
// later tests.
afterEach(() => {
  delete window.__ORG_DOMAIN_RESOLUTION__;
  vi.unstubAllGlobals();
});

describe("sign-in", () => {
  const account = { username: "ana", password: "x", deviceId: "d1" };

  // The first sign-in knows neither machine nor domain, so its body must equal the bare account.
  // An empty text sent along would make the comparison fail.
  it("sends what it knows of the place, and nothing empty", async () => {
    await auth.login("ana", "x");
    connector.machineId = "m1";
    window.__ORG_DOMAIN_RESOLUTION__ = { orgId: "domain" };
    await auth.login("ana", "x", "human");
    // The company chosen on a terminal wins over the one of the domain, which is still set here.
    await auth.login("ana", "x", "", "chosen");
    await auth.confirmDevice("ana", "123456");
    expect(sent.map(([, body]) => body)).toEqual([
      account,
      { ...account, captchaToken: "human", machineId: "m1", orgId: "domain" },
      { ...account, machineId: "m1", orgId: "chosen" },
      { username: "ana", code: "123456", deviceId: "d1", machineId: "m1", orgId: "domain" },
    ]);
  });

  it("gives a browser one name for good", async () => {
    // Removes the prepared "d1", so that the service has to make up an id of its own; the second
    // call must then find the same one.
    localStorage.clear();
    await auth.resendDeviceCode("ana");
    await auth.resendDeviceCode("ana");
    const [first, second] = sent.map(([, body]) => (body as { deviceId: string }).deviceId);
    expect(first).toMatch(/^[\w-]{36}$/);
    expect(second).toBe(first);
  });
});

// Empty optional answers such as utmTerm and employees disappear. The empty revenda stays because
// it belongs to the account part, and seedData stays although false because register adds it
// outside the filter.
it("a sign-up leaves out what nobody filled in, but for the sample data", async () => {
  await auth.register(
    "Ana",
    "ana@x.example",
    "x",
    { cpfCnpj: "1" },
    "",
    true,
    "human",
    "",
    { utmSource: "feira", utmTerm: "" },
    "",
    false,
    {
      goal: "vender",
      employees: "",
    },
  );
  expect(sent).toEqual([
    [
      "/users/register",
      {
        name: "Ana",
        username: "ana@x.example",
        password: "x",
        organization: { cpfCnpj: "1" },
        revenda: "",
        terms: true,
        captchaToken: "human",
        seedData: false,
        utmSource: "feira",
        goal: "vender",
      },
    ],
  ]);
});

it("bytes travel without the signs that addresses reserve", () => {
  // Every byte value once, which brings in all the reserved signs: in plain base64 the last four
  // bytes alone read "/P3+/w==". The length, 256, also leaves one byte over after groups of three,
  // so padding would be due.
  const bytes = Uint8Array.from({ length: 256 }, (_, index) => index);
  expect(toBase64Url(bytes)).not.toMatch(/[+/=]/);
  expect(fromBase64Url(toBase64Url(bytes))).toEqual(bytes);
});

describe("passkey in the phone app", () => {
  const plugin = { create: vi.fn(), get: vi.fn() };
  const users = { setDevicePasskey: vi.fn(async () => ({})) };
  // The letters outside ASCII show that the user id is encoded as UTF-8 first: six bytes, which
  // become the eight characters "YcOnw6Nv" expected below.
  const account = { email: "ana@x.example", userId: "ação" };
  // The plugin hands its result over as JSON text inside responseJson, not as an object.
  const answer = (response: object) => Promise.resolve({ responseJson: JSON.stringify({ id: "key", response }) });

  beforeEach(() => {
    // Makes the page look like the Android app with a passkey plugin; the outer afterEach takes
    // the global away again.
    vi.stubGlobal("Capacitor", {
      isNativePlatform: () => true,
      getPlatform: () => "android",
      Plugins: { Passkey: plugin },
    });
    answers["/auth/passkey/challenge"] = { challenge: "c+/", token: "t1" };
    // Set anew before each case, because a rejection given with mockRejectedValue would otherwise
    // last into the next one.
    plugin.create.mockImplementation(() => answer({ publicKey: "pk", clientDataJSON: "cd" }));
    plugin.get.mockImplementation(() => answer({ authenticatorData: "ad", clientDataJSON: "cd", signature: "s" }));
  });

  it("is kept once the server has it, and signs in for the address at which it was made", async () => {
    // The server fails once after the phone has made its key. Nothing may be stored then, or the
    // device would offer a passkey that the server does not know.
    users.setDevicePasskey.mockRejectedValueOnce(new Error("offline"));
    await expect(registerPasskey(auth, users, account)).rejects.toThrow("offline");
    expect(getStoredPasskey()).toBeNull();
    await registerPasskey(auth, users, account);
    const rpId = location.hostname;
    expect(users.setDevicePasskey).toHaveBeenLastCalledWith({
      deviceId: "d1",
      credentialId: "key",
      publicKey: "pk",
      clientDataJson: "cd",
      token: "t1",
      rpId,
    });
    const request = JSON.parse(plugin.create.mock.lastCall![0].requestJson);
    // The challenge must reach the plugin exactly as the server sent it, "+" and "/" included.
    expect(request).toMatchObject({
      challenge: "c+/",
      rp: { id: rpId },
      user: { id: "YcOnw6Nv", displayName: account.email },
    });

    // This challenge names another address, yet the sign-in must ask for the one stored with the
    // key, since a passkey answers only for the address it was made for.
    answers["/auth/passkey/challenge"] = { challenge: "c2", token: "t2", rpId: "other.example" };
    await signInWithPasskey(auth);
    expect(JSON.parse(plugin.get.mock.lastCall![0].requestJson)).toMatchObject({
      rpId,
      allowCredentials: [{ id: "key" }],
    });
    // The signed answer travels as JSON text in the password, with the challenge's token as user
    // name. It is compared as text, so the order of these members matters.
    const signed = { credentialId: "key", authenticatorData: "ad", clientDataJSON: "cd", signature: "s" };
    expect(sent.at(-1)).toEqual(["/users/login", { username: "t2", password: JSON.stringify(signed), deviceId: "d1" }]);

    // A removal that the server did not confirm keeps the local key, so it can be tried again;
    // only the second, successful one ends sign-in by passkey.
    users.setDevicePasskey.mockRejectedValueOnce(new Error("offline"));
    await expect(removeDevicePasskey(users)).rejects.toThrow();
    expect(getStoredPasskey()).not.toBeNull();
    await removeDevicePasskey(users);
    await expect(signInWithPasskey(auth)).rejects.toThrow("não está ativa neste aparelho");
  });

  // A code that contains a cancellation in whatever case becomes NotAllowedError. Another code is
  // kept as the name, a missing message gets a general sentence, and without a code the name is
  // plain "Error".
  it.each([
    [{ message: "Cancelado", code: "androidUserCANCELLATION" }, "NotAllowedError", "Cancelado"],
    [{ code: "NoScreenLock" }, "NoScreenLock", "Falha na digital do aparelho"],
    [{ message: "Quebrou" }, "Error", "Quebrou"],
  ])("tells a refusal from a failure: %o", async (failure, name, message) => {
    plugin.create.mockRejectedValue(failure);
    await expect(registerPasskey(auth, users, account)).rejects.toMatchObject({ name, message });
  });
});
