/** The services and registers of the schema, found by reading its folder: a new package needs no list. */
import {
  getOption,
  hasOption,
  type DescField,
  type DescFile,
  type DescMessage,
  type DescMethod,
  type DescService,
} from "@bufbuild/protobuf";
import { readdirSync } from "node:fs";
import { register, route } from "#schema/api/options_pb.js";
import { optionOf } from "./options.ts";
import { readMessage, type JsonObject } from "./protoJson.ts";

export type Verb = "GET" | "POST" | "PUT" | "DELETE";

/** Whom an operation answers. */
export interface Access {
  /** Everybody, without a session. */
  public: boolean;
  /** Permission key that is asked of the user; empty: none. */
  permission: string;
  /** Users of the maker's own organisation. */
  makerOnly: boolean;
  /** Customers who are signed in to the company's portal, and nobody else: the area that it belongs to, or "*". */
  portal?: string;
  /** Accountants who are signed in to the partners' portal, and nobody else. */
  partner?: boolean;
  /** Reads much: `readers.ts` runs it beside the others. */
  aside?: boolean;
  /** Longest body in kB where it answers others than the staff. */
  largestBody?: number;
  /** What callers put into the address although they send a body. */
  query?: readonly string[];
}

/** Strangers, customers and accountants: whoever likes can become one of them, so the staff must not wait for what they send. */
export const answersOthers = ({ public: isPublic, portal, partner }: Access): boolean =>
  Boolean(isPublic || portal || partner);

interface MethodRoute extends Access {
  /** Every user of the company is answered, whatever its register asks for. */
  open?: boolean;
  verb: Verb;
  path: string;
}

/** What a service with List, Get, Create, Update and Delete keeps. */
export interface Register {
  record: DescMessage;
  /** Prefix of its permission keys; empty: open to every user of the company. */
  permission: string;
  /** Every user of the company may read it. */
  open: boolean;
  /** One for the whole installation. */
  shared: boolean;
  /** Under this name groups of companies share it ("PESSOA"); empty: each company keeps its own. */
  collection: string;
  /** The names under which history and facets ask for it: its path ("tags") and its module key ("tag"). */
  names: string[];
}

const folder = new URL("../../schema/gen/", import.meta.url);

async function loadFiles(): Promise<DescFile[]> {
  const names = readdirSync(folder, { recursive: true })
    .map(String)
    .filter((name) => name.endsWith("_pb.js"));
  const modules = await Promise.all(names.map((name) => import(new URL(name.replaceAll("\\", "/"), folder).href)));
  return modules.flatMap((module) => Object.values(module).filter(isFile));
}

const isFile = (value: unknown): value is DescFile => (value as DescFile)?.kind === "file";

const files = await loadFiles();
export const messages = new Map(files.flatMap((file) => file.messages).map((message) => [message.typeName, message]));

export const services: DescService[] = files.flatMap((file) => file.services);

/** A stored record in today's form: fields that came into the schema since then hold their defaults. */
export function renew(kind: string, data: JsonObject): JsonObject {
  const message = messages.get(kind);
  if (!message) return data;
  try {
    return readMessage(message, data);
  } catch (error) {
    console.warn(`${kind} ${data.id} no longer fits the schema and stays as it is: ${(error as Error).message}`);
    return data;
  }
}

export function routeOf(method: DescMethod): MethodRoute {
  const {
    verb,
    public: isPublic,
    permission,
    makerOnly,
    aside,
    portal,
    partner,
    largestBody,
    open,
  } = optionOf(method, route);
  return {
    verb: verb.case!.toUpperCase() as Verb,
    path: verb.value!,
    public: isPublic,
    permission,
    makerOnly,
    aside,
    portal,
    partner,
    largestBody,
    open,
  };
}

export type Action = "list" | "get" | "create" | "update" | "delete";

/** "ListUser" lists "user.User", "List" the record of its service; "ListInvites" is none of the five. */
export function actionOf(method: DescMethod, record: DescMessage): Action | undefined {
  const match = /^(List|Get|Create|Update|Delete)(.*)$/.exec(method.name);
  return match && (match[2] === "" || match[2] === record.name) ? (match[1].toLowerCase() as Action) : undefined;
}

export const recordField = (message: DescMessage, record: DescMessage): DescField | undefined =>
  message.fields.find((field) => field.message?.typeName === record.typeName);

/** What the service's "List", or the "ListUser" of users, answers. */
const recordOf = (service: DescService): DescMessage | undefined =>
  service.methods
    .flatMap(({ name, output }) => output.fields.map(({ message }) => ({ name, message })))
    .find(({ name, message }) => message && (name === "List" || name === `List${message.name}`))?.message;

export const registers = new Map<DescService, Register>();
export const registerByRecord = new Map<string, Register>();

for (const service of services) {
  if (!hasOption(service, register)) continue;
  const record = recordOf(service);
  if (!record) throw new Error(`${service.typeName} is a register without a List method.`);
  const { permission, open, shared, module, collection } = getOption(service, register);
  const list = service.methods.find((method) => actionOf(method, record) === "list")!;
  const path = routeOf(list).path.replace(/^\/|\/list$/g, "");
  const entry = { record, permission, open, shared, collection, names: [path, module || service.file.proto.package] };
  registers.set(service, entry);
  // Deals are messages with a register of their own: asked for by the record, the one of its own package answers.
  if (!registerByRecord.has(record.typeName) || service.file.proto.package === record.file.proto.package)
    registerByRecord.set(record.typeName, entry);
}

export const findRegister = (name: string): Register | undefined =>
  [...registers.values()].find((register) => register.names.includes(name.replace(/^\//, "")));
