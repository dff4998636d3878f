/*
 * Tests the realtime hub over real connections: each test starts an HTTP server on the local
 * machine, attaches the hub, and talks to it through the `centrifuge` client or a bare WebSocket.
 * Sessions come from `users` and `ended`, which the hub asks through `authenticate` at sign-in and
 * again at every check, so a test changes rights or ends a session by changing these. Subscribers
 * and the ways to identify guests live in the hub's module and outlast a single test, so
 * `afterEach` has to disconnect all clients.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { Centrifuge, type Subscription } from "centrifuge";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import WebSocket from "ws";
import { channelAddress } from "../../src/core/realtime/channels.ts";
import { attachRealtime, checkConnections, guestsOn, identifyGuests, presence, publish } from "./realtime.ts";

/**
 * Each user lacks something: Ana may enter only "loja", Bia both companies, and Caio has no right
 * to conversations.
 */
const users: Record<string, { id: string; orgs: string[]; rights: string[] }> = {
  "token-ana": { id: "ana", orgs: ["loja"], rights: ["atendimento.conversa.consulta"] },
  "token-bia": { id: "bia", orgs: ["loja", "filial"], rights: ["atendimento.conversa.consulta"] },
  "token-caio": { id: "caio", orgs: ["loja"], rights: [] },
};
const ended = new Set<string>();

let server: Server;
let closeHub: () => void;
let url: string;
const clients: Centrifuge[] = [];

beforeEach(async () => {
  server = createServer();
  // With a ping every 100 ms, a session that has ended is noticed within a test's time limit.
  closeHub = attachRealtime(server, {
    pingSeconds: 0.1,
    authenticate: (token) => {
      const user = ended.has(token) ? undefined : users[token];
      return (
        user && {
          id: user.id,
          // Rights are looked up at each call and not copied, so a change in `users` takes effect
          // at the next check.
          mayEnter: (org, right) => user.orgs.includes(org) && (!right || user.rights.includes(right)),
        }
      );
    },
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/realtime`;
});

afterEach(async () => {
  // Clients go first: after the hub's shutdown code they would try to connect again. `splice(0)`
  // also empties the list for the next test.
  for (const client of clients.splice(0)) client.disconnect();
  closeHub();
  ended.clear();
  // The server reports that it is closed only when its connections have ended, so this has to come
  // last.
  await new Promise((resolve) => server.close(resolve));
});

/**
 * An empty token makes a visitor without a session. The short delays let the client return within
 * 20 ms or so after a restart, where its defaults would wait longer.
 */
function connect(token = ""): Centrifuge {
  const client = new Centrifuge(url, { token, minReconnectDelay: 10, maxReconnectDelay: 20 });
  clients.push(client);
  client.connect();
  return client;
}

async function subscribe(client: Centrifuge, channel: string): Promise<Subscription> {
  const subscription = client.newSubscription(channel);
  subscription.subscribe();
  // Rejects after a second, so a refused channel fails the test here instead of leaving it to
  // hang.
  await subscription.ready(1000);
  return subscription;
}

const refusalOf = (client: Centrifuge, channel: string) =>
  new Promise<number>((resolve) => {
    const subscription = client.newSubscription(channel);
    // The client gives up a subscription on a lasting error and passes on the code of the hub's
    // reply. If the hub accepts the channel, the promise stays open and the test runs into its
    // time limit.
    subscription.on("unsubscribed", (context) => resolve(context.code));
    subscription.subscribe();
  });

describe("realtime hub", () => {
  it("delivers events in order and unchanged, to the subscribers of that company only", async () => {
    const received: unknown[] = [];
    const elsewhere = vi.fn();
    const store = await subscribe(connect("token-ana"), channelAddress("job-export", { org: "loja" }));
    store.on("publication", (context) => received.push(context.data));
    // Bia may enter both companies, so only the channel she chose keeps the events of "loja" from
    // her.
    (await subscribe(connect("token-bia"), channelAddress("job-export", { org: "filial" }))).on(
      "publication",
      elsewhere,
    );

    // The key with an underscore, the accents and the line break have to arrive unchanged. The
    // break matters because the protocol separates messages by lines, and JSON escapes it.
    publish(channelAddress("job-export", { org: "loja" }), "progress", { job_id: 1, partFeita: "ção\n" });
    publish(channelAddress("job-export", { org: "loja" }), "done", null);

    await vi.waitFor(() => expect(received).toHaveLength(2));
    expect(received).toEqual([
      { event: "progress", data: { job_id: 1, partFeita: "ção\n" } },
      { event: "done", data: null },
    ]);
    expect(elsewhere).not.toHaveBeenCalled();

    store.unsubscribe();
    // When its last subscriber leaves, the hub removes the channel, and `presence` answers with an
    // empty list.
    await vi.waitFor(() => expect(presence(channelAddress("job-export", { org: "loja" }))).toEqual([]));
  });

  // The hub answers 102 if the address cannot be read as a known channel, and 103 if it can but
  // the user may not read it. The address is judged first, so the last two cases get 102 although
  // Ana has a session.
  it.each([
    ["a company that the user may not enter", "token-ana", channelAddress("job-export", { org: "filial" }), 103],
    ["a staff channel without a company", "token-ana", channelAddress("job-export"), 103],
    ["a staff channel without a session", "", channelAddress("job-export", { org: "loja" }), 103],
    [
      "customers' conversations without the right to them",
      "token-caio",
      channelAddress("supportcenter", { org: "loja" }),
      103,
    ],
    ["the notices of another user", "token-ana", channelAddress("notifications", { org: "loja", user: "bia" }), 103],
    ["a channel that does not exist", "token-ana", "segredos:org=loja", 102],
    ["an address that hides a second company", "token-ana", "job-export:org=filial,org=loja", 102],
  ])("refuses %s", async (_, token, channel, code) => {
    expect(await refusalOf(connect(token), channel)).toBe(code);
  });

  it("lets a page without a session follow its order at checkout", async () => {
    const received = vi.fn();
    const channel = channelAddress("checkout", { org: "loja", pedidoId: "7" });
    // The outer `data` is the hub's envelope with the event's name, the inner one what was
    // published.
    (await subscribe(connect(), channel)).on("publication", (context) => received(context.data.data));
    publish(channel, "payment", { pedidoSituacao: "FECHADO" });
    await vi.waitFor(() => expect(received).toHaveBeenCalledWith({ pedidoSituacao: "FECHADO" }));
  });

  it("tells who is there, who joins and who leaves", async () => {
    const channel = channelAddress("supportcenter-operators-presence", { org: "loja" });
    const events: string[] = [];
    const watcher = await subscribe(connect("token-ana"), channel);
    // The watcher's own join event may or may not have arrived.
    watcher.on("join", ({ info }) => info.user === "ana" || events.push(`+${info.user}`));
    watcher.on("leave", ({ info }) => events.push(`-${info.user}`));

    const other = connect("token-bia");
    await subscribe(other, channel);
    const here = Object.values((await watcher.presence()).clients).map((info) => info.user);
    expect(here.sort()).toEqual(["ana", "bia"]);
    other.disconnect();
    // The list has to match exactly, so a second notice for the same step would fail too.
    await vi.waitFor(() => expect(events).toEqual(["+bia", "-bia"]));
  });

  it("tells staff of visitors by their ids, and never of their secrets or of those who watch", async () => {
    // Only the visitor "segredo" gets an id. For "estranho" the function returns undefined, and
    // the hub then announces nobody. The function stays set for the tests that follow.
    identifyGuests("supportcenter-visitor", ({ visitor }) => (visitor === "segredo" ? "rita" : undefined));
    const watched = channelAddress("supportcenter-visitors-presence", { org: "loja" });
    const events: string[] = [];
    const watcher = await subscribe(connect("token-ana"), watched);
    watcher.on("join", ({ info }) => events.push(`+${info.user}`));
    watcher.on("leave", ({ info }) => events.push(`-${info.user}`));
    // Bia only watches. Since guests are announced on this channel, the hub sends no join or leave
    // for those who subscribe to it.
    await subscribe(connect("token-bia"), watched);
    await subscribe(connect(), channelAddress("supportcenter-visitor", { org: "loja", visitor: "estranho" }));
    const visitor = connect();
    await subscribe(visitor, channelAddress("supportcenter-visitor", { org: "loja", visitor: "segredo" }));
    expect(guestsOn(watched).map(({ user }) => user)).toEqual(["rita"]);
    visitor.disconnect();
    // Exactly two events: nothing of Bia, of the stranger, or of the word "segredo".
    await vi.waitFor(() => expect(events).toEqual(["+rita", "-rita"]));
  });

  it("turns a false session away for good, and one that ends later too", async () => {
    // The client emits "disconnected" only when it will not come back; after other codes it emits
    // "connecting" and tries again. Waiting for this event thus proves that the page is turned
    // away for good.
    const state = (client: Centrifuge) =>
      new Promise<number>((resolve) => client.on("disconnected", (context) => resolve(context.code)));
    expect(await state(connect("token-nobody"))).toBe(3500);

    const client = connect("token-ana");
    await client.ready(1000);
    // The open connection learns of this at its next ping, when `check` asks `authenticate` again.
    ended.add("token-ana");
    expect(await state(client)).toBe(3500);
  });

  it("tells nothing more to whoever has just lost the right to it", async () => {
    const channel = channelAddress("supportcenter", { org: "loja" });
    await subscribe(connect("token-ana"), channel);
    const { rights } = users["token-ana"]!;
    // The array is replaced, not emptied, so `rights` still holds the old one to put back. The
    // other tests share this user.
    users["token-ana"]!.rights = [];
    // The connection is closed at once, not with the next ping.
    checkConnections();
    // No waiting here: `checkConnections` removes the subscription before it returns. The
    // connection itself stays open, as the session is still valid.
    expect(presence(channel)).toEqual([]);
    users["token-ana"]!.rights = rights;
  });

  it("lets pages come back after a restart and keeps the connection while they answer", async () => {
    const client = connect("token-ana");
    const subscription = await subscribe(client, channelAddress("approvals", { org: "loja" }));
    const lost = vi.fn();
    client.on("connecting", lost);
    // Long enough for three pings. A page that left the first one unanswered would be cut off at
    // the second check, after about 200 ms.
    await new Promise((resolve) => setTimeout(resolve, 350));
    expect(lost).not.toHaveBeenCalled();

    closeHub();
    // `closeHub` only disconnects the pages, while the server goes on listening. Code 3001 tells
    // the client to return, and it then subscribes again by itself.
    await vi.waitFor(() => expect(lost).toHaveBeenCalledWith({ code: 3001, reason: "shutdown" }));
    await vi.waitFor(() => expect(subscription.state).toBe("subscribed"));
  });

  it.each([
    ["no JSON", "{"],
    ["a command before the connection", '{"id":1,"subscribe":{"channel":"checkout:"}}'],
  ])("closes a connection that sends %s", async (_, frame) => {
    // A bare socket, since the `centrifuge` client would not send such frames. The first fails in
    // `JSON.parse`, the second because nothing but `connect` is taken before signing in; both end
    // with 3501.
    const socket = new WebSocket(url);
    socket.on("open", () => socket.send(frame));
    expect(await new Promise((resolve) => socket.on("close", resolve))).toBe(3501);
  });
});

describe("a stranger", () => {
  /** Opens a connection, and answers how it ended, or "open". */
  const line = (headers = {}) =>
    new Promise<string | WebSocket>((resolve) => {
      const socket = new WebSocket(url, { headers });
      socket.on("open", () => socket.send(JSON.stringify({ id: 1, connect: {} })));
      socket.on("message", (frame) => {
        // An empty object is the hub's ping. Without this reply the line would be cut at the next
        // check, and lines that should be counted together would be gone.
        if (String(frame) === "{}") socket.send("{}");
        resolve(socket);
      });
      // A promise settles once, so this counts only for a line that closes before its first
      // message.
      socket.on("close", (code) => resolve(`closed ${code}`));
      // When the server refuses the upgrade, `ws` reports an error whose message contains the HTTP
      // status.
      socket.on("error", ({ message }) => resolve(message));
    });

  it("opens no line from the page of another site", async () => {
    expect(await line({ Origin: "http://evil.example" })).toContain("403");
    const own = await line({ Origin: url.replace("ws", "http").replace("/realtime", "") });
    expect(own).toBeInstanceOf(WebSocket);
  });

  it("has a few lines, which take nothing from people who are signed in", async () => {
    const lines = await Promise.all(Array.from({ length: 40 }, () => line()));
    // All lines come from one network address. The 31st to sign in finds 30 others without a
    // session and is closed, so 10 of the 40 end as text and 30 as sockets, which are grouped
    // under "open".
    expect(Map.groupBy(lines, (one) => (typeof one === "string" ? one : "open")).get("open")).toHaveLength(30);
    // Ana comes from the same address, but the limit is checked only for connections without a
    // user.
    await subscribe(connect("token-ana"), channelAddress("job-export", { org: "loja" }));
    // `afterEach` knows only the `centrifuge` clients, so these sockets are ended here.
    for (const one of lines) if (typeof one !== "string") one.terminate();
  });

  it("has a few channels on each line, with short names", async () => {
    const client = connect();
    const channels = Array.from({ length: 10 }, (_, place) => channelAddress("checkout", { pedidoId: String(place) }));
    for (const channel of channels) await subscribe(client, channel);
    // Ten channels fit, as the tenth finds nine; this one finds ten and gets 106.
    expect(await refusalOf(client, channelAddress("checkout", { pedidoId: "11" }))).toBe(106);
    // A name of 60,000 characters is over the limit of 500 but still fits into a frame of 64 KiB.
    // The hub can therefore read the command and answer 102, where a larger frame would end the
    // connection.
    expect(await refusalOf(connect(), channelAddress("checkout", { pedidoId: "x".repeat(60_000) }))).toBe(102);
  });
});
