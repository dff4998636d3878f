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

/** Who may call an operation. */
export interface Access {
  /** Open to everybody, without a session. */
  public: boolean;
  /** Permission that the user needs; empty: none. */
  permission: string;
  /** Only for users of the maker's organisation. */
  makerOnly: boolean;
  /** Only for customers signed in to the company's portal: the area of the portal, or "*". */
  portal?: string;
  /** Only for accountants signed in to the partners' portal. */
  partner?: boolean;
  /** Reads much, and therefore runs in a thread (`readers.ts`). */
  aside?: boolean;
  /** Largest body in kB, if others than the staff may call it. */
  largestBody?: number;
  /** Members sent in the query although the call has a body. */
  query?: readonly string[];
}

/** Whether others than the staff may call the operation: strangers, customers or accountants. Their requests must not hold up the staff. */
export const answersOthers = ({ public: isPublic, portal, partner }: Access): boolean =>
  Boolean(isPublic || portal || partner);

interface MethodRoute extends Access {
  /** Open to every user of the company, whatever permission its register needs. */
  open?: boolean;
  verb: Verb;
  path: string;
}

/** A register: the records of a service with List, Get, Create, Update and Delete. */
export interface Register {
  record: DescMessage;
  /** Prefix of its permission keys; empty: open to every user of the company. */
  permission: string;
  /** Readable for every user of the company. */
  open: boolean;
  /** Shared by all companies of the installation. */
  shared: boolean;
  /** Name under which groups of companies share the records ("PESSOA"); empty: each company has its own. */
  collection: string;
  /** Names used by history and facets: the path ("tags") and the module key ("tag"). */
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

/** Converts a stored record to the current schema: newer fields get their defaults. */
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

/** The action of a method, by its name: "ListUser" lists "user.User", "List" the record of its service; "ListInvites" is no such action. */
export function actionOf(method: DescMethod, record: DescMessage): Action | undefined {
  const match = /^(List|Get|Create|Update|Delete)(.*)$/.exec(method.name);
  return match && (match[2] === "" || match[2] === record.name) ? (match[1].toLowerCase() as Action) : undefined;
}

export const recordField = (message: DescMessage, record: DescMessage): DescField | undefined =>
  message.fields.find((field) => field.message?.typeName === record.typeName);

/** The record that the service's "List", or the "ListUser" of users, answers. */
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
  // Deals are messages with a register of their own: prefer the register in the record's own package.
  if (!registerByRecord.has(record.typeName) || service.file.proto.package === record.file.proto.package)
    registerByRecord.set(record.typeName, entry);
}

export const findRegister = (name: string): Register | undefined =>
  [...registers.values()].find((register) => register.names.includes(name.replace(/^\//, "")));
