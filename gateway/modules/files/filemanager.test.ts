import "../../core/zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { Content } from "../../core/content.ts";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import "./filemanager.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-files-"));
const store = new Store(folder);
const { findRoute } = await import("../../core/routes.ts");
const clerk = new Context(store, { user: { id: "u", name: "Ana" }, orgId: "loja" });
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

async function call<T>(verb: string, path: string, body: object = {}, context = clerk): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
const create = async (file: FileJson, skipUpload = false) => (await call<{ file: FileJson }>("POST", "/filemanager", { file, skipUpload })).file;

it("keeps a file's content, and hands it to who knows its address", async () => {
  const base64Content = Buffer.from("conteúdo").toString("base64");
  const file = await create({ fileName: "nota.PDF", contentType: "application/pdf", base64Content });
  expect(file).toMatchObject({ name: "nota.PDF", fileExtension: "PDF", fileSize: 9, pathTable: "uploads", userName: "Ana" });
  expect(file.base64Content ?? "").toBe("");

  const address = file.link!.replace("/api", "");
  const content = await call<Content>("GET", address, {}, new Context(store));
  expect([Buffer.from(content.bytes).toString(), content.type, content.name]).toEqual(["conteúdo", "application/pdf", "nota.PDF"]);

  await call("DELETE", `/filemanager/${file.id}`, { hard: true });
  await expect(call("GET", address)).rejects.toThrow("não encontrado");
});

it("refuses a damaged content and an address that is none", async () => {
  await expect(create({ fileName: "a.png", base64Content: "a b c!" })).rejects.toThrow("não chegou inteiro");
  await expect(create({ fileName: "a.png" })).rejects.toThrow("não chegou inteiro");
  await expect(create({ link: "javascript:alert(1)" }, true)).rejects.toThrow("http");
  expect(await create({ link: "https://fotos.example/1.png" }, true)).toMatchObject({ link: "https://fotos.example/1.png" });
});
