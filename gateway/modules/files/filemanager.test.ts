import "../../core/zone.ts";
import { globSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, describe, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TagSchema } from "#schema/tag/tag_pb.js";
import { Content } from "../../core/content.ts";
import { Context } from "../../core/context.ts";
import type { Refusal } from "../../core/errors.ts";
import { noteCommit } from "../../core/once.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { findRegister } from "../../core/schema.ts";
import "../messages/message.rules.ts";
import "../products/uses.rules.ts";
import "./filemanager.rules.ts";
import { dropLeftovers, MAX_TOTAL } from "./shared/contents.ts";
import "./ownerFiles.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-files-"));
const store = new Store(folder, noteCommit);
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
const create = async (file: FileJson, skipUpload = false) =>
  (await call<{ file: FileJson }>("POST", "/filemanager", { file, skipUpload })).file;

it("keeps a file's content, and hands it to who knows its address", async () => {
  const base64Content = Buffer.from("conteúdo").toString("base64");
  const file = await create({ fileName: "nota.PDF", contentType: "application/pdf", base64Content });
  expect(file).toMatchObject({
    name: "nota.PDF",
    fileExtension: "PDF",
    fileSize: 9,
    pathTable: "uploads",
    userName: "Ana",
  });
  expect(file.base64Content ?? "").toBe("");

  const address = file.link!.replace("/api", "");
  const content = await call<Content>("GET", address, {}, new Context(store));
  expect([Buffer.from(content.bytes).toString(), content.type, content.name]).toEqual([
    "conteúdo",
    "application/pdf",
    "nota.PDF",
  ]);

  await call("DELETE", `/filemanager/${file.id}`);
  await expect(call("GET", address)).rejects.toThrow("não encontrado");
  clerk.records(FileSchema).restore(file.id!);
  expect(await call("GET", address)).toMatchObject({ name: "nota.PDF" });
  await call("DELETE", `/filemanager/${file.id}`, { hard: true });
  await expect(call("GET", address)).rejects.toThrow("não encontrado");
});

it("hands out the small copy of a picture where lists ask for it, and the picture where there is none", async () => {
  const open = async ({ link = "" }: FileJson, size: string) =>
    Buffer.from((await call<Content>("GET", link.replace("/api", ""), { size }, new Context(store))).bytes).toString();
  const text = (content: string) => Buffer.from(content).toString("base64");
  const picture = { fileName: "mel.png", contentType: "image/png", base64Content: text("grande") };
  const file = await create({ ...picture, smallCopy: `data:image/webp;base64,${text("pequena")}` });
  expect([await open(file, "small"), await open(file, ""), file.smallCopy ?? ""]).toEqual(["pequena", "grande", ""]);
  for (const smallCopy of ["", `data:text/html;base64,${text("<b>")}`])
    expect(await open(await create({ ...picture, smallCopy }), "small")).toBe("grande");
});

it("refuses a damaged content and an address that is none", async () => {
  await expect(create({ fileName: "a.png", base64Content: "a b c!" })).rejects.toThrow("não chegou inteiro");
  await expect(create({ fileName: "a.png" })).rejects.toThrow("não chegou inteiro");
  await expect(create({ link: "javascript:alert(1)" }, true)).rejects.toThrow("http");
  expect(await create({ link: "https://fotos.example/1.png" }, true)).toMatchObject({
    link: "https://fotos.example/1.png",
  });
});

it("keeps a picture that a product still shows", async () => {
  const file = await create({ fileName: "caneca.png", base64Content: Buffer.from("caneca").toString("base64") });
  const products = clerk.records(ProdutoSchema);
  const { id = "" } = products.create({ nome: "Caneca", media: [{ fileId: file.id, url: file.link }] });
  await expect(call("DELETE", `/filemanager/${file.id}`)).rejects.toThrow('o produto "Caneca"');
  products.hide(id);
  await call("DELETE", `/filemanager/${file.id}`);
});

describe("who sees which file", () => {
  const text = (fileName: string, more: FileJson = {}): FileJson => ({
    fileName,
    base64Content: Buffer.from(fileName).toString("base64"),
    ...more,
  });
  const colleague = new Context(store, { user: { id: "v", name: "Bruno" }, orgId: "loja" });
  const names = async (body: object, context: Context) =>
    (await call<{ fileList: FileJson[] }>("POST", "/filemanager/list", body, context)).fileList.map(
      ({ fileName }) => fileName,
    );

  it("his own, and by id what a record shows him", async () => {
    const own = await create(text("meu.txt"));
    const secret = await create(text("contrato.txt", { restricted: true }));
    expect(await names({}, colleague)).toEqual([]);
    expect(await names({ ids: [own.id, secret.id] }, colleague)).toEqual(["meu.txt"]);
    await expect(call("DELETE", `/filemanager/${own.id}`, {}, colleague)).rejects.toThrow("outra pessoa");
  });

  it("a restricted one through an address of the moment, and by path in his own company alone", async () => {
    const { id, link, path } = await create(text("sigilo.txt", { restricted: true }));
    expect(link).toBe("");
    await expect(call("GET", `/filemanager/${id}`)).rejects.toThrow("não vale mais");
    const { results } = await call<{ results: { signedUrl: string }[] }>("POST", "/filemanager/signed-url", {
      ids: [id],
    });
    const token = new URL(results[0]!.signedUrl, "http://x").searchParams.get("token");
    expect(Buffer.from((await call<Content>("GET", `/filemanager/${id}`, { token })).bytes).toString()).toBe(
      "sigilo.txt",
    );
    // Small copies in lists, and loads without a token, do not count as downloads.
    await call("GET", `/filemanager/${id}`, { token, size: "small" });
    const downloads = async () =>
      (await call<{ file: FileJson }>("GET", `/filemanager/${id}/record`)).file.downloadCount;
    expect(await downloads()).toBe(1);
    vi.setSystemTime(Date.now() + 6 * 60_000);
    await expect(call("GET", `/filemanager/${id}`, { token })).rejects.toThrow("não vale mais");
    vi.useRealTimers();
    const other = new Context(store, { user: { id: "u", name: "Ana" }, orgId: "outra" });
    expect(await call("GET", "/filemanager/download", { path })).toMatchObject({ fileName: "sigilo.txt" });
    await expect(call("GET", "/filemanager/download", { path }, other)).rejects.toThrow("não encontrado");
  });

  it("those of a record with the right to it; a removed one may be gone already", async () => {
    const owner = clerk.records(TagSchema).create({ name: "VIP", type: "PERSON" });
    clerk.canKey = () => true;
    const at = `/tags/${owner.id}/files`;
    const { record } = await call<{ record: { files: FileJson[] } }>("POST", at, {
      files: [text("a.txt"), text("b.txt")],
    });
    expect(await names({ fileIds: [owner.id] }, clerk)).toEqual(["a.txt", "b.txt"]);
    expect(await names({ fileIds: [owner.id] }, colleague)).toEqual([]);
    await expect(call("POST", at, { files: [] }, colleague)).rejects.toThrow("permissão");
    const remove = { fileIds: [record.files[0]!.id, "gone"], paths: [record.files[1]!.path] };
    expect(await call("POST", `${at}/remove`, remove)).toMatchObject({ record: { files: [] } });
    // The answer was lost, and the page sends the file again.
    const same = Object.assign(new Context(store, { ...clerk.caller, requestId: "upload" }), { canKey: () => true });
    for (let tries = 0; tries < 2; tries++) await call("POST", at, { files: [text("c.txt")] }, same);
    expect(await names({ fileIds: [owner.id] }, clerk)).toEqual(["c.txt"]);
  });
});

describe("a file and its record", () => {
  const text = (fileName: string): FileJson => ({ fileName, base64Content: Buffer.from(fileName).toString("base64") });
  const open = (id = "") =>
    call<Content>("GET", `/filemanager/${id}`, {}, new Context(store)).then(
      ({ name }) => name,
      (error: Refusal) => error.status,
    );
  const onDisk = () => new Set(readdirSync(join(folder, "files")));
  const used = async () => Number((await call<{ usedBytes: string }>("GET", "/filemanager/usage")).usedBytes);

  it("go the same way: into the bin, back, and to their end", async () => {
    const tags = clerk.records(TagSchema);
    const { id: owner = "" } = tags.create({ name: "Obra", type: "PERSON" });
    const { record } = await call<{ record: { files: FileJson[] } }>("POST", `/tags/${owner}/files`, {
      files: [text("planta.txt"), text("velha.txt")],
    });
    const [plan, old] = record.files.map(({ id = "" }) => id);
    await call("DELETE", `/filemanager/${old}`);
    tags.hide(owner);
    expect([await open(plan), clerk.records(FileSchema).find(plan!)]).toEqual([404, undefined]);
    tags.restore(owner);
    expect([await open(plan), await open(old)]).toEqual(["planta.txt", 404]);
    const before = await used();
    tags.delete(owner, true);
    expect([await open(plan), before - (await used())]).toEqual([404, "planta.txt".length + "velha.txt".length]);
    for (const id of [plan!, old!]) expect(onDisk()).not.toContain(id);
  });

  it("count as what lies there: a link takes nothing, and a deleted one takes its place until somebody needs it", async () => {
    const emptyBin = () => {
      const files = clerk.records(FileSchema);
      for (const { id } of files.hidden()) files.remove(id);
    };
    emptyBin();
    const before = await used();
    const link = await create({ link: "https://fotos.example/1.png", fileSize: 2_000_000_000 }, true);
    expect([link.fileSize ?? 0, await used()]).toEqual([0, before]);
    const { id = "" } = await create(text("some.txt"));
    await call("DELETE", `/filemanager/${id}`);
    expect(await used()).toBe(before + 8);
    // As if the company had filled its space.
    store.put("filemanager.Space", "loja", { id: "used", data: { bytes: MAX_TOTAL } });
    const kept = await create(text("novo.txt"));
    expect([await open(kept.id), onDisk().has(id), await used()]).toEqual(["novo.txt", false, MAX_TOTAL]);
    emptyBin();
    store.put("filemanager.Space", "loja", { id: "used", data: { bytes: MAX_TOTAL } });
    await expect(create(text("demais.txt"))).rejects.toThrow("acabou");
    store.remove("filemanager.Space", "loja", "used");
    expect(await used()).toBe(before + 8);
  });

  it("many are kept together or not at all", async () => {
    const [before, there] = [await used(), onDisk()];
    const files = [
      ...Array.from({ length: 300 }, (_, place) => text(`${place}.txt`)),
      { fileName: "a", base64Content: "a b" },
    ];
    await expect(call("POST", "/filemanager/batch", { files })).rejects.toThrow("não chegou inteiro");
    const wrong = [...files.slice(0, 300), { ...text("x"), fileName: "x".repeat(300) }];
    await expect(call("POST", "/filemanager/batch", { files: wrong })).rejects.toThrow();
    expect([await used(), onDisk()]).toEqual([before, there]);
  });

  it("what no record knows goes at the next start", async () => {
    const { id = "" } = await create(text("fica.txt"));
    writeFileSync(join(folder, "files", "0123456789abcdef01234567"), "x");
    await dropLeftovers(store);
    expect([onDisk().has(id), onDisk().has("0123456789abcdef01234567")]).toEqual([true, false]);
  });
});

it("takes files for every register that a page names", async () => {
  const pages = globSync("src/**/*.vue").map((file) => readFileSync(file, "utf8"));
  const named = new Set(
    pages.flatMap((page) => [...page.matchAll(/\sparent-resource="([^"]+)"/g)].map(([, name]) => name!)),
  );
  expect(named.size).toBeGreaterThan(2);
  for (const name of named) {
    expect([name, findRegister(name)?.names]).toEqual([name, expect.arrayContaining([name])]);
    for (const end of ["files", "files/remove"]) expect(findRoute("POST", `/${name}/1/${end}`)).toBeDefined();
  }
});

it("keeps the files of a deal, and none of another message under its address", async () => {
  const [deal, letter] = (["MESSAGE_TYPE_DEAL", "MESSAGE_TYPE_MESSAGE"] as const).map((type) =>
    clerk.records(MessageSchema).create({ type, title: "Loja nova" }),
  );
  const files = [{ fileName: "planta.txt", contentType: "text/plain", base64Content: "YQ==" }];
  type Answer = { record: { files: FileJson[] } };
  const { record } = await call<Answer>("POST", `/crm/deals/${deal!.id}/files`, { files });
  expect(record.files).toMatchObject([{ name: "planta.txt", ownerId: deal!.id }]);
  await expect(call("POST", `/crm/deals/${letter!.id}/files`, { files })).rejects.toThrow("não existe mais");
  const fileIds = [record.files[0]!.id];
  expect((await call<Answer>("POST", `/crm/deals/${deal!.id}/files/remove`, { fileIds })).record.files).toEqual([]);
});
