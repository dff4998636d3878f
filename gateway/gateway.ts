/** The embedded gateway as a whole: data, rules, HTTP and the realtime hub on one port. */
import "./core/zone.ts";
import { once } from "node:events";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as after } from "node:timers/promises";
import { OrgSchema } from "#schema/org/org_pb.js";
import { SupportAccessSchema } from "#schema/org/support_access_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { DEVICE } from "./core/access/devices.ts";
import { collect } from "./core/collect.ts";
import { Context, enterOrg } from "./core/context.ts";
import "./core/counterparts.ts";
import { StartFailure, unlessRefused } from "./core/errors.ts";
import { distServer, sourceServer } from "./core/files.ts";
import { noteCommit } from "./core/once.ts";
import { attachRealtime, checkConnections, type RealtimeUser } from "./core/realtime.ts";
import { setOrigin } from "./core/pages.ts";
import { Readers } from "./core/readers.ts";
import { makeServer } from "./core/server.ts";
import { readSession } from "./core/access/session.ts";
import { setUp, type FirstUser, type SignIn } from "./setup.ts";
import { prepareData, startClock } from "./core/starting.ts";
import { Store } from "./core/store.ts";

interface GatewayOptions extends FirstUser {
  /** The port; 0: any free one. */
  port: number;
  dataFolder: string;
  /** Serves the client from its sources. */
  develop?: boolean;
  /** From this size of the data file on, calls that read much run in threads of their own. */
  threadsFrom?: number;
}

export interface Gateway {
  address: string;
  /** Name and password of the first user, only on the start that made him. */
  signIn?: SignIn;
  close: () => Promise<void>;
}

/** Milliseconds that running work gets when the gateway closes; then it is cut off. */
const PATIENCE = 4000;

async function listen(server: Server, port: number): Promise<number> {
  try {
    server.listen(port, "127.0.0.1");
    await once(server, "listening");
    return (server.address() as AddressInfo).port;
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    if (code !== "EADDRINUSE") throw new StartFailure(`Port ${port} cannot be opened (${message}).`);
    throw new StartFailure(`Port ${port} is in use. Stop the other program, or choose another port with PORT.`);
  }
}

export async function startGateway({
  port,
  dataFolder,
  develop,
  threadsFrom,
  ...firstUser
}: GatewayOptions): Promise<Gateway> {
  // Open the port first, so that a start that fails there leaves no data behind.
  const { server, serve, close } = makeServer();
  const address = `http://localhost:${await listen(server, port)}`;
  setOrigin(address);
  let store: Store | undefined;
  let readers: Readers | undefined;
  const stop = async (clock?: Promise<void>) => {
    const patience = after(PATIENCE, undefined, { ref: false });
    await Promise.all([close(patience), Promise.race([clock, patience])]);
    await readers?.close();
    // Files not flushed by then are written again at the next start.
    await Promise.race([store?.files.flush(), patience]);
    store?.close();
  };
  try {
    const data = (store = new Store(dataFolder, noteCommit));
    await Promise.all([data.demandWhole(), collect("rules")]);
    data.renewAllIndexes();
    readers = new Readers(data, { origin: address, from: threadsFrom });
    // Load this after the modules, since routes are made from their rules.
    const { findRoute } = await import("./core/routes.ts");
    const signIn = await setUp(data, firstUser);
    await prepareData(data);
    // Records that decide who may enter a company, and with which permissions.
    const deciding = [UserSchema, UserGroupSchema, OrgSchema, SupportAccessSchema].map(({ typeName }) => typeName);
    data.follow([...deciding, DEVICE], checkConnections);
    const closeRealtime = attachRealtime(server, { authenticate: (token) => realtimeUser(data, token) });
    serve({
      store: data,
      findRoute,
      readers,
      serveFile: develop ? await sourceServer(server, data) : distServer(data),
    });
    const stopClock = startClock(data);
    return { address, signIn, close: () => (closeRealtime(), stop(stopClock())) };
  } catch (error) {
    await stop();
    throw error;
  }
}

function realtimeUser(store: Store, token: string): RealtimeUser | undefined {
  const open = unlessRefused(() => readSession(store, token, { renew: false }));
  if (!open) return undefined;
  const { user, session } = open;
  return {
    id: user.id!,
    mayEnter: (orgId, permission) =>
      Boolean(unlessRefused(() => enterOrg(store, user, orgId, session.deviceId))) &&
      (!permission || permission.split(" ").some((key) => new Context(store, { user, orgId }).canKey(key))),
  };
}
