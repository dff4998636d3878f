/*
 * Pins down the rules that turn a push text into a notification and a click into an address. The
 * functions are called directly, with the time, the site and the browser's name passed in as plain
 * values, so no service worker or real clock is needed. The tables hold mostly edge cases: text
 * that is not an object, paths that only look alike, and addresses that leave the site.
 */
import { describe, expect, it } from "vitest";
import { addressOf, isOver, mustAlwaysShow, noticeOf, readPayload, showsTarget } from "./notice";

const site = "https://erp.test";

describe("payload", () => {
  // "12" is valid JSON but no object, so it is shown as plain text.
  it.each([
    ["", {}],
    ['{"title":"Venda"}', { title: "Venda" }],
    ["Estoque baixo", { title: "Nova notificação", body: "Estoque baixo" }],
    ["12", { title: "Nova notificação", body: "12" }],
  ])("reads %j", (text, payload) => expect(readPayload(text)).toEqual(payload));

  it("ends with its time", () => {
    // At time 1000, 999 is over and 1001 is not; a payload without a time never ends.
    expect([{}, { expiresAt: 999 }, { expiresAt: 1001 }].map((payload) => isOver(payload, 1000))).toEqual([
      false,
      true,
      false,
    ]);
  });
});

// Paths are compared with a closing slash, so "/pedidos-web/" does not start with "/pedidos/". The
// target "/" matches no page, or every page would count as showing it.
it.each([
  ["/pedidos/7", "/pedidos", true],
  ["/pedidos/", "/pedidos", true],
  ["/pedidos-web", "/pedidos", false],
  ["/pedidos", "/pedidos/7", false],
  ["/pedidos", "/", false],
  ["/pedidos", undefined, false],
  ["/pedidos", "https://other.test/pedidos", false],
])("page %s shows the target %s: %s", (page, target, shows) => {
  expect(showsTarget(site + page, target, site)).toBe(shows);
});

it("knows Safari, which must always see a notice", () => {
  const webkit = "Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.0 Safari/605.1.15";
  // Chrome names Safari as well, so that word alone does not decide.
  const chrome =
    "Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36";
  expect([webkit, chrome, "Mozilla/5.0 Gecko/20100101 Firefox/140.0"].map(mustAlwaysShow)).toEqual([
    true,
    false,
    false,
  ]);
});

describe("notification", () => {
  it("has words, an address and its buttons", () => {
    const actions = [{ action: "open", title: "Abrir", url: "/pedidos/7" }];
    const { title, options } = noticeOf({ actions, data: { scope: "venda" }, inboxId: "n1" });
    expect(title).toBe("Nova notificação");
    expect(options.actions).toEqual([{ action: "open", title: "Abrir" }]);
    // The buttons keep their `url` here, though `options.actions` drops it: the click looks it up
    // in `data`.
    expect(options.data).toEqual({ scope: "venda", actionUrl: "/", inboxId: "n1", actions, expiresAt: undefined });
    expect(options).not.toHaveProperty("renotify");
  });

  // With the clock at 100,000 and a limit of 10,000 ms, 95,000 is recent enough to stay silent and
  // 85,000 is not. Without `relayToPage` the age does not matter.
  it.each([
    ["nothing stands under its tag", [], true],
    ["the server sent the last one", [{ data: {}, timestamp: 97_000 }], true],
    ["a page rang 5 s ago", [{ data: { relayToPage: true }, timestamp: 95_000 }], false],
    ["a page rang 15 s ago", [{ data: { relayToPage: true }, timestamp: 85_000 }], true],
  ])("rings when %s: %#", (_, shown, rings) => {
    expect(noticeOf({ tag: "case-1" }, shown, 100_000).options.renotify).toBe(rings);
  });
});

// A button without its own `url` falls back to the address of the notice. Other sites, other
// schemes and addresses that cannot be parsed end at the root.
it.each([
  [{ actionUrl: "/pedidos" }, "", "/pedidos"],
  [{ actionUrl: "/pedidos", actions: [{ action: "pay", title: "", url: "/caixa" }] }, "pay", "/caixa"],
  [{ actionUrl: "/pedidos", actions: [{ action: "pay", title: "" }] }, "pay", "/pedidos"],
  [{ pageUrl: `${site}/atendimentos?caseId=1` }, "", "/atendimentos?caseId=1"],
  [{ actionUrl: "https://other.test/x" }, "", "/"],
  [{ actionUrl: "//other.test/x" }, "", "/"],
  [{ actionUrl: "javascript:alert(1)" }, "", "/"],
  [{ actionUrl: "http://[" }, "", "/"],
  [{}, "", "/"],
])("a click on %j, button %j, leads to %s", (data, action, address) => {
  expect(addressOf(data, action, site)).toBe(site + address);
});
