/** The services and registers of the schema, found by reading its folder: a new package needs no list. */
import { getOption, hasOption, type DescField, type DescFile, type DescMessage, type DescMethod, type DescService } from "@bufbuild/protobuf";
import { readdirSync } from "node:fs";
import { register, route } from "#schema/api/options_pb.js";

export type Verb = "GET" | "POST" | "PUT" | "DELETE";

export interface MethodRoute {
  verb: Verb;
  path: string;
  public: boolean;
  permission: string;
}

/** What a service with List, Get, Create, Update and Delete keeps. */
export interface Register {
  record: DescMessage;
  /** Prefix of its permission keys; empty: open to every user of the company. */
  permission: string;
  /** One for the whole installation. */
  shared: boolean;
  /** The names under which history and facets ask for it: its path ("tags"), its package ("tag"). */
  names: string[];
}

const folder = new URL("../schema/gen/", import.meta.url);

async function loadFiles(): Promise<DescFile[]> {
  const names = readdirSync(folder, { recursive: true }).map(String).filter((name) => name.endsWith("_pb.js"));
  const modules = await Promise.all(names.map((name) => import(new URL(name.replaceAll("\\", "/"), folder).href)));
  return modules.flatMap((module) => Object.values(module).filter(isFile));
}

const isFile = (value: unknown): value is DescFile => (value as DescFile)?.kind === "file";

export const services: DescService[] = (await loadFiles()).flatMap((file) => file.services);

export function routeOf(method: DescMethod): MethodRoute {
  const { verb, public: isPublic, permission } = getOption(method, route);
  return { verb: verb.case!.toUpperCase() as Verb, path: verb.value!, public: isPublic, permission };
}

export type Action = "list" | "get" | "create" | "update" | "delete";

/** "ListUser" lists "user.User", "List" the record of its service; "ListInvites" is none of the five. */
export function actionOf(method: DescMethod, record: DescMessage): Action | undefined {
  const match = /^(List|Get|Create|Update|Delete)(.*)$/.exec(method.name);
  return match && (match[2] === "" || match[2] === record.name) ? (match[1].toLowerCase() as Action) : undefined;
}

export const recordField = (message: DescMessage, record: DescMessage): DescField | undefined =>
  message.fields.find((field) => field.message?.typeName === record.typeName);

/** The record is what the service's Get answers. */
function recordOf(service: DescService): DescMessage | undefined {
  const candidates = service.methods.filter((method) => method.name.startsWith("Get"));
  return candidates
    .flatMap((method) => method.output.fields.map((field) => field.message))
    .find((message) => message && candidates.some((method) => ["Get", `Get${message.name}`].includes(method.name)));
}

export const registers = new Map<DescService, Register>();
export const registerByRecord = new Map<string, Register>();

for (const service of services) {
  if (!hasOption(service, register)) continue;
  const record = recordOf(service);
  if (!record) throw new Error(`${service.typeName} is a register without a Get method.`);
  const { permission, shared } = getOption(service, register);
  const path = routeOf(service.methods[0]).path.split("/")[1];
  const entry = { record, permission, shared, names: [path, service.file.proto.package] };
  registers.set(service, entry);
  registerByRecord.set(record.typeName, entry);
}
