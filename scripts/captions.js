// The captions of the client's tables of fields (`… satisfies Fields<TagJson>`), by message and member, for the gateway:
// what it refuses, it names as the forms do. And the other way round, for tables that name their message with `[OF]`: how
// long the schema lets their texts be, for the forms.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { getOption } from "@bufbuild/protobuf";
import ts from "typescript";

const TABLE = /satisfies Fields<(\w+)Json>/;

/** The tables of a file: the schema's file, the record's name there, and the captions by path. */
function tablesIn(text) {
  const source = ts.createSourceFile("fields.ts", text, ts.ScriptTarget.Latest);
  const files = new Map();
  const tables = [];
  const read = (node) => {
    if (ts.isImportDeclaration(node)) {
      const [, file] = /^#schema\/(.+_pb\.js)$/.exec(node.moduleSpecifier.text) ?? [];
      for (const { name } of (file && node.importClause?.namedBindings?.elements) || []) files.set(name.text, file);
    }
    const [, record] = (ts.isSatisfiesExpression(node) && TABLE.exec(`satisfies ${node.type.getText(source)}`)) || [];
    if (files.has(`${record}Json`)) {
      const captions = (node.expression.properties ?? []).flatMap(({ name, initializer }) => {
        const caption = initializer?.properties?.find((property) => property.name?.text === "caption")?.initializer
          ?.text;
        return caption ? [[name.text, caption]] : [];
      });
      const of = (node.expression.properties ?? []).find(({ name }) => name?.expression?.text === "OF")?.initializer
        .text;
      tables.push({ file: files.get(`${record}Json`), record, captions, of });
    }
    ts.forEachChild(node, read);
  };
  read(source);
  return tables;
}

async function writeCaptions(root) {
  const own = {};
  const inside = {};
  const lengths = {};
  const { limits } = await import(pathToFileURL(join(root, "schema/gen/api/options_pb.js")).href);
  const src = join(root, "src");
  for (const name of readdirSync(src, { recursive: true }).sort()) {
    if (!/(?<!\.test)\.ts$/.test(name)) continue;
    const text = readFileSync(join(src, name), "utf8");
    if (!TABLE.test(text)) continue;
    for (const { file, record, captions, of } of tablesIn(text)) {
      const schema = await import(pathToFileURL(join(root, "schema/gen", file)).href);
      const { typeName } = schema[`${record}Schema`];
      if (of && of !== typeName) throw new Error(`${name}: the table says [OF]: "${of}", but is one of ${typeName}.`);
      for (const [path, caption] of captions) {
        const parts = path.replaceAll("[*]", "").split(".");
        const member = parts.pop();
        const message = parts.reduce(
          (desc, part) => desc?.fields.find(({ jsonName }) => jsonName === part)?.message,
          schema[`${record}Schema`],
        );
        const field = of && message?.fields.find(({ jsonName }) => jsonName === member);
        const { maxLength } = field ? getOption(field, limits) : {};
        if (maxLength) (lengths[typeName] ??= {})[path] = maxLength;
        if (message) ((parts.length ? inside : own)[message.typeName] ??= {})[member] ??= caption;
      }
    }
  }
  // What a record's own table says comes before what others call its fields.
  const names = [...new Set([...Object.keys(own), ...Object.keys(inside)])].sort();
  const all = Object.fromEntries(names.map((name) => [name, { ...inside[name], ...own[name] }]));
  mkdirSync(join(root, "schema/gen"), { recursive: true });
  const type = "Readonly<Record<string, Readonly<Record<string, string>>>>";
  writeFileSync(
    join(root, "schema/gen/captions.ts"),
    `export const captions: ${type} = ${JSON.stringify(all, null, 2)};\n`,
  );
  writeFileSync(
    join(root, "schema/gen/lengths.ts"),
    `export const lengths: Readonly<Record<string, Readonly<Record<string, number>>>> = ${JSON.stringify(lengths, null, 2)};\n`,
  );
}

if (process.argv[1] === fileURLToPath(import.meta.url))
  await writeCaptions(fileURLToPath(new URL("..", import.meta.url)));
