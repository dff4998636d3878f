/*
 * Tests how Web Push messages are encrypted, signed and sent, which endpoints are accepted, and
 * that `publicWeb` does not call the own network. Where `sendPush` is tested, `post` is replaced
 * on the `publicWeb` object, through which `sendPush` calls it, so no push service is reached. The
 * last test needs the real `post`, which the restoring after each test brings back.
 */
import { createPublicKey, verify } from "node:crypto";
import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { afterEach, describe, expect, it, vi } from "vitest";
import { isInside, publicWeb } from "./publicWeb.ts";
import { encrypt, isPushService, makePushKeys, publicKeyOf, sendPush } from "./webPush.ts";

// The example of RFC 8291, section 5.
const subscriber = {
  endpoint: "https://push.example.net/push/JzLQ3raZJfFBR0aqvOMsLrt54w4rJUsV",
  p256dh: "BCVxsr7N_eNgVRqvHtD0zTZsEc6-VV-JvLexhqUzORcxaOzi6-AYWXvTBHm4bjyPjs7Vd8pZGH6SRpkNtoIAiw4",
  auth: "BTBZMqHH6r4Tts7J_aSIgg",
};

afterEach(() => vi.restoreAllMocks());

describe("web push", () => {
  it("encrypts as the standard's example", () => {
    // Without a given salt and sender key, `encrypt` draws new ones, and no two results would be
    // equal.
    const salt = Buffer.from("DGv6ra1nlYgDCS1FRnbzlw", "base64url");
    const key = Buffer.from("yfWPiYE-n46HLnH0KqZOF1fJJU3MYrct3AELtAQ-oRw", "base64url");
    expect(encrypt("When I grow up, I want to be a watermelon", subscriber, salt, key).toString("base64url")).toBe(
      "DGv6ra1nlYgDCS1FRnbzlwAAEABBBP4z9KsN6nGRTbVYI_c7VJSPQTBtkgcy27mlmlMoZIIgDll6e3vCYLocInmYWAmS6TlzAC8wEqKK6PBru3jl7A_yl95bQpu6cVPTpK4Mqgkf1CXztLVBSt2Ks3oZwbuwXPXLWyouBWLVWGNWQexSgSxsj_Qulcy4a-fN",
    );
  });

  it("signs for the push service with the announced key", async () => {
    const send = vi.spyOn(publicWeb, "post").mockResolvedValue({ status: 201, text: "" });
    const keys = makePushKeys();
    expect(await sendPush(subscriber, "{}", keys)).toBe("sent");

    const { Authorization } = send.mock.calls[0][1];
    const [, token, announced] = /^vapid t=(\S+), k=(\S+)$/.exec(Authorization)!;
    expect(announced).toBe(publicKeyOf(keys));
    const [head, claims, signature] = token.split(".");
    // Only the origin is claimed; the path, which names the subscription, is left out.
    expect(JSON.parse(Buffer.from(claims, "base64url").toString()).aud).toBe("https://push.example.net");
    const { x, y } = keys;
    const key = createPublicKey({ key: { kty: "EC", crv: "P-256", x, y }, format: "jwk" });
    const signed = Buffer.from(`${head}.${claims}`);
    // The signature is r and s side by side, as ES256 tokens need it. Without `ieee-p1363`,
    // `verify` would expect DER and fail.
    expect(verify("sha256", signed, { key, dsaEncoding: "ieee-p1363" }, Buffer.from(signature, "base64url"))).toBe(
      true,
    );
  });

  it.each([
    [410, "gone"],
    [404, "gone"],
  ])("tells that a subscription has ended (%i)", async (status, result) => {
    vi.spyOn(publicWeb, "post").mockResolvedValue({ status, text: "" });
    expect(await sendPush(subscriber, "{}", makePushKeys())).toBe(result);
  });

  it.each([
    ["https://fcm.googleapis.com/fcm/send/abc", true],
    ["http://fcm.googleapis.com/fcm/send/abc", false],
    ["https://127.0.0.1/push", false],
    ["https://[::1]/push", false],
    ["https://localhost/push", false],
    ["https://server/push", false],
    ["https://printer.local/push", false],
    ["https://roteador.lan/push", false],
    ["https://push.example.com:8443/push", false],
    ["push", false],
  ])("%s is a push service: %s", (endpoint, expected) => expect(isPushService(endpoint)).toBe(expected));
});

it("an address in the own network is not called, however it is written", async () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // Counts connections, not requests: even one that is opened and dropped at once would show.
  let calls = 0;
  const inside = createServer((line) => (calls++, line.destroy())).listen(0, "127.0.0.1");
  await once(inside, "listening");
  const { port } = inside.address() as AddressInfo;
  const reasons = new Set<string>();
  for (const host of ["localhost", "127.0.0.1", "2130706433", "0x7f.1", "[::1]", "[::ffff:127.0.0.1]"])
    await publicWeb
      .post(`https://${host}:${port}/`, {}, new Uint8Array())
      .catch(({ message }: Error) => reasons.add(message));
  inside.close();
  // The reason is written only to the log.
  expect([calls, reasons.size, log.mock.calls.length]).toEqual([0, 1, 6]);
  log.mockRestore();
  const addresses = ["10.0.0.1", "192.168.1.1", "::1", "fd00::1", "::ffff:10.0.0.1", "8.8.8.8", "2001:4860:4860::8888"];
  expect(addresses.map(isInside)).toEqual([true, true, true, true, true, false, false]);
});
