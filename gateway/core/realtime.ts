/**
 * The embedded realtime hub. It speaks the JSON protocol of the `centrifuge` client over one WebSocket a page:
 * commands and replies are JSON objects, one a line, several in a frame when the client batches them.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage, Server } from "node:http";
import { WebSocketServer, type WebSocket } from "ws";
import {
  channelAddress,
  channelRule,
  readChannelAddress,
  type ChannelAddress,
  type ChannelName,
  type ChannelParams,
} from "../../src/core/realtime/channels.ts";
import { isOwnPage } from "./origin.ts";
import { whileRunning } from "./starting.ts";

/** The user of a session token. */
export interface RealtimeUser {
  id: string;
  /** Whether the user may enter the company and, if one is given, has the permission there. */
  mayEnter(orgId: string, permission?: string): boolean;
}

export interface RealtimeOptions {
  /** The token's user, or nothing when the session is unknown or has ended. */
  authenticate(token: string): RealtimeUser | undefined;
  /** Address of the hub on the server. */
  path?: string;
  /** Seconds between two pings; a page that misses one is let go. */
  pingSeconds?: number;
}

interface Command {
  id?: number;
  connect?: { token?: string };
  subscribe?: { channel: string };
  unsubscribe?: { channel: string };
  presence?: { channel: string };
}

// Close codes: the client comes back after the first group and stays away after the second.
const SHUTDOWN = [3001, "shutdown"] as const;
const INVALID_TOKEN = [3500, "invalid token"] as const;
const BAD_REQUEST = [3501, "bad request"] as const;
const TOO_MANY = [3010, "too many connections"] as const;
const TOO_SLOW = [3008, "slow"] as const;

/** Most connections without a session from one network address. */
const MOST_VISITORS = 30;
/** Most connections that have not signed in yet; the oldest is closed when there are more. */
const MOST_SILENT = 100;
/** Most channels for each connection. */
const MOST_CHANNELS = { visitor: 10, user: 200 };
const LONGEST_CHANNEL = 500;
/** Most unread bytes for a page, before it is disconnected. */
const MOST_UNREAD = 4 * 1024 * 1024;

const refusals = {
  unknownChannel: { code: 102, message: "unknown channel" },
  permissionDenied: { code: 103, message: "permission denied" },
  tooMany: { code: 106, message: "limit exceeded" },
  alreadySubscribed: { code: 105, message: "already subscribed" },
  notAvailable: { code: 108, message: "not available" },
};

const subscribers = new Map<string, Set<Connection>>();
const connections = new Set<Connection>();

/**
 * Disconnects pages whose session has ended, and unsubscribes the others from channels that their users may no longer read.
 * Call it as soon as any of this changes.
 */
export function checkConnections(): void {
  for (const connection of connections) connection.renewRights();
}

/** Sends an event to everyone on the channel. The keys of `data` travel as they are. */
export function publish(channel: ChannelAddress, event: string, data: unknown): void {
  push(channel, { pub: { data: { event, data } } });
}

/** The connections on a channel right now. A user with two pages open is there twice. */
export function presence(channel: ChannelAddress): { user: string; client: string }[] {
  return [...(subscribers.get(channel) ?? [])].map((connection) => connection.info);
}

type Identify = (params: ChannelParams) => string | undefined;
const guests = new Map<ChannelName, Identify>();

/** Sets how guests on a public channel are identified: staff see their id, not the secret in the channel's address. */
export const identifyGuests = (channel: ChannelName, identify: Identify): void => void guests.set(channel, identify);

/** The channel that announces this guest's presence, and his id there. */
function announcement(address: string): { channel: ChannelAddress; user: string } | undefined {
  const channel = readChannelAddress(address);
  const on = channel && (channelRule(channel.name).announcedOn as ChannelName | undefined);
  const user = on && guests.get(channel.name)?.(channel.params);
  return user ? { channel: channelAddress(on, { org: channel.params.org }), user } : undefined;
}

/** The guests whose presence is announced on the channel, with their connections. */
export const guestsOn = (channel: ChannelAddress): { user: string; client: string }[] =>
  [...subscribers].flatMap(([address, members]) => {
    const told = announcement(address);
    return told?.channel === channel ? [...members].map(({ info }) => ({ user: told.user, client: info.client })) : [];
  });

/** Milliseconds for which a guest counts as present after he left: he may only be changing pages. */
const MOMENT = 10_000;
const left = whileRunning(new Map<string, { channel: ChannelAddress; user: string; at: number }>());

/** The guests who are there, and those who left within the last ten seconds. */
export function guestsLately(channel: ChannelAddress): Set<string> {
  const users = new Set(guestsOn(channel).map(({ user }) => user));
  for (const [key, guest] of left) {
    if (Date.now() - guest.at >= MOMENT) left.delete(key);
    else if (guest.channel === channel) users.add(guest.user);
  }
  return users;
}

/** Publishes to all pages of one guest, whose own channels only he knows. */
export function publishToGuest(announcedOn: ChannelAddress, user: string, event: string, data: unknown): void {
  for (const address of [...subscribers.keys()]) {
    const told = announcement(address);
    if (told?.channel === announcedOn && told.user === user) push(address, { pub: { data: { event, data } } });
  }
}

const tellsOfGuests = (name: ChannelName) =>
  [...guests.keys()].some((guest) => channelRule(guest).announcedOn === name);

function push(channel: string, content: object): void {
  const members = subscribers.get(channel);
  if (!members) return;
  const frame = JSON.stringify({ push: { channel, ...content } });
  for (const member of members) member.sendText(frame);
}

class Connection {
  readonly info = { user: "", client: randomUUID() as string };
  private user: RealtimeUser | undefined;
  private token = "";
  private connected = false;
  private answered = true;
  private readonly channels = new Set<string>();
  private ping: NodeJS.Timeout | undefined;

  private readonly socket: WebSocket;
  private readonly options: RealtimeOptions;
  private readonly ip: string;

  constructor(socket: WebSocket, options: RealtimeOptions, ip = "") {
    this.socket = socket;
    this.options = options;
    this.ip = ip;
    const silent = this.neighbours(({ connected }) => !connected);
    for (const { socket } of silent.slice(0, Math.max(0, silent.length + 1 - MOST_SILENT))) socket.terminate();
    socket.on("message", (frame) => this.receive(String(frame)));
    connections.add(this);
    socket.on("close", () => this.end());
    // An error also closes the connection; nothing else is left to do.
    socket.on("error", () => socket.terminate());
  }

  /** Connections from the same network address that are not signed in, the oldest first. */
  private neighbours(are: (other: Connection) => boolean): Connection[] {
    return [...connections].filter((other) => other.ip === this.ip && !other.user && are(other));
  }

  sendText(frame: string): void {
    if (this.socket.readyState !== this.socket.OPEN) return;
    if (this.socket.bufferedAmount > MOST_UNREAD) this.close(TOO_SLOW);
    else this.socket.send(frame);
  }

  close([code, reason]: readonly [number, string]): void {
    this.socket.close(code, reason);
  }

  private receive(frame: string): void {
    try {
      for (const line of frame.split("\n")) {
        if (line.trim() && this.socket.readyState === this.socket.OPEN) this.run(JSON.parse(line) as Command);
      }
    } catch {
      this.close(BAD_REQUEST);
    }
  }

  private run(command: Command): void {
    if (!command.id) {
      this.answered = true;
      return;
    }
    if (!this.connected) {
      if (command.connect) this.connect(command.id, command.connect.token ?? "");
      else this.close(BAD_REQUEST);
      return;
    }
    if (command.subscribe) this.subscribe(command.id, command.subscribe.channel);
    else if (command.unsubscribe) {
      this.leave(command.unsubscribe.channel);
      this.reply(command.id, { unsubscribe: {} });
    } else if (command.presence) this.tellPresence(command.id, command.presence.channel);
    else this.reply(command.id, { error: refusals.notAvailable });
  }

  private connect(id: number, token: string): void {
    this.token = token;
    if (!this.renewUser()) return;
    if (!this.user && this.neighbours(({ connected }) => connected).length >= MOST_VISITORS)
      return this.close(TOO_MANY);
    this.connected = true;
    const seconds = this.options.pingSeconds ?? 25;
    this.ping = setInterval(() => this.check(), seconds * 1000);
    this.reply(id, { connect: { client: this.info.client, version: "embedded", ping: seconds, pong: true } });
  }

  /** Checks the session again, and closes the connection if it has ended. */
  private renewUser(): boolean {
    this.user = this.token ? this.options.authenticate(this.token) : undefined;
    if (this.token && !this.user) {
      this.close(INVALID_TOKEN);
      return false;
    }
    this.info.user = this.user?.id ?? "";
    return true;
  }

  renewRights(): boolean {
    if (!this.renewUser()) return false;
    for (const channel of this.channels) {
      if (this.refusal(channel)) this.leave(channel, { code: 2000, reason: "permission denied" });
    }
    return true;
  }

  private check(): void {
    if (!this.answered) {
      this.socket.terminate();
    } else if (this.renewRights()) {
      this.answered = false;
      this.sendText("{}");
    }
  }

  private refusal(address: string): (typeof refusals)[keyof typeof refusals] | undefined {
    if (address.length > LONGEST_CHANNEL) return refusals.unknownChannel;
    const channel = readChannelAddress(address);
    if (!channel) return refusals.unknownChannel;
    const rule = channelRule(channel.name);
    if (rule.public) return undefined;
    const { org, user = this.info.user } = channel.params;
    const allowed = this.user && org && this.user.mayEnter(org, rule.permission) && user === this.user.id;
    return allowed ? undefined : refusals.permissionDenied;
  }

  private subscribe(id: number, channel: string): void {
    const isFull = this.channels.size >= MOST_CHANNELS[this.user ? "user" : "visitor"];
    const error = this.channels.has(channel)
      ? refusals.alreadySubscribed
      : (this.refusal(channel) ?? (isFull ? refusals.tooMany : undefined));
    if (error) return this.reply(id, { error });
    this.channels.add(channel);
    subscribers.set(channel, (subscribers.get(channel) ?? new Set()).add(this));
    this.reply(id, { subscribe: {} });
    this.announce(channel, "join");
  }

  private leave(channel: string, told?: { code: number; reason: string }): void {
    if (!this.channels.delete(channel)) return;
    if (told) this.sendText(JSON.stringify({ push: { channel, unsubscribe: told } }));
    const members = subscribers.get(channel)!;
    members.delete(this);
    if (members.size === 0) subscribers.delete(channel);
    this.announce(channel, "leave");
  }

  private announce(channel: string, what: "join" | "leave"): void {
    const guest = announcement(channel);
    if (guest) {
      push(guest.channel, { [what]: { info: { user: guest.user, client: this.info.client } } });
      if (what === "leave") left.set(`${guest.channel} ${guest.user}`, { ...guest, at: Date.now() });
    }
    const name = readChannelAddress(channel)?.name;
    if (name && channelRule(name).presence && !tellsOfGuests(name)) push(channel, { [what]: { info: this.info } });
  }

  private tellPresence(id: number, channel: string): void {
    const name = readChannelAddress(channel)?.name;
    if (!name || !this.channels.has(channel) || !channelRule(name).presence) {
      return this.reply(id, { error: refusals.permissionDenied });
    }
    const here = presence(channel as ChannelAddress).map((info) => [info.client, info]);
    this.reply(id, { presence: { presence: Object.fromEntries(here) } });
  }

  private reply(id: number, content: object): void {
    this.sendText(JSON.stringify({ id, ...content }));
  }

  private end(): void {
    connections.delete(this);
    clearInterval(this.ping);
    for (const channel of this.channels) this.leave(channel);
  }
}

/** Starts the hub on the server. The returned function disconnects all pages, which reconnect when the server is back. */
export function attachRealtime(server: Server, options: RealtimeOptions): () => void {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 });
  const connections = new Map<WebSocket, Connection>();
  sockets.on("connection", (socket: WebSocket, { socket: line }: IncomingMessage) => {
    connections.set(socket, new Connection(socket, options, line.remoteAddress));
    socket.on("close", () => connections.delete(socket));
  });
  server.on("upgrade", (request, socket, head) => {
    const path = request.url?.split("?")[0];
    if (path === (options.path ?? "/realtime")) {
      if (!isOwnPage(request)) return void socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
      sockets.handleUpgrade(request, socket, head, (client) => sockets.emit("connection", client, request));
    } else if (server.listenerCount("upgrade") === 1) {
      // Close the connection if nobody else handles it; during development the build tool has a socket of its own here.
      socket.destroy();
    }
  });
  return () => {
    for (const connection of connections.values()) connection.close(SHUTDOWN);
  };
}
