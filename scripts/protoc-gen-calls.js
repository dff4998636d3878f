// A buf plugin. For each service it writes the calls of its methods: verb, path and the types of
// request and answer, without the message descriptors, so that a page carries a few bytes a call.
import { getOption } from "@bufbuild/protobuf";
import { createEcmaScriptPlugin, runNodeJs } from "@bufbuild/protoplugin";

const VERBS = { get: "GET", post: "POST", put: "PUT", delete: "DELETE" };

function callsOf(schema) {
  // The option is found by its type name in `allFiles`, which also holds imported files, so it may
  // be declared in a file for which nothing is generated.
  const route = schema.allFiles
    .flatMap((file) => file.extensions)
    .find((extension) => extension.typeName === "api.route");
  return schema.files
    .filter((file) => file.services.length > 0)
    .map((file) => ({
      file,
      services: file.services.map((service) => ({
        service,
        calls: service.methods.map((method) => {
          const { verb, permission } = getOption(method, route);
          // An unset `oneof` has no case, so a method without a route stops the generation.
          if (!verb.case) throw new Error(`${service.typeName}.${method.name} has no (api.route)`);
          // Marks a POST that merely reads: one with the permission `pedido.consulta` gets the
          // mark, one with `pedido.cria` does not, and neither does a GET.
          const onlyReads = verb.case === "post" && permission.endsWith(".consulta");
          return { method, verb: VERBS[verb.case], path: verb.value, onlyReads };
        }),
      })),
    }));
}

/** The record's fields, where an update may name those that it changes: a mask with any other is refused. */
function maskedFields({ input }) {
  const isMask = ({ message }) => message?.typeName === "metadata.FieldMask";
  // Without a mask among the input's fields there is no record. With one, the first other message
  // field counts: an input of `Item item` and a mask gives "id name" if `Item` has these two
  // fields.
  const record =
    input.fields.some(isMask) && input.fields.find((field) => field.fieldKind === "message" && !isMask(field));
  return record ? record.message.fields.map(({ name }) => name).join(" ") : undefined;
}

function write(schema, ending, print) {
  for (const { file, services } of callsOf(schema)) {
    // `file.name` comes without `.proto`, so `shop/item` becomes `shop/item_calls.js` or
    // `shop/item_calls.d.ts`.
    const out = schema.generateFile(`${file.name}_calls${ending}`);
    out.preamble(file);
    for (const entry of services) print(out, entry);
  }
}

/**
 * Returns pieces to spread into `print`; an empty list leaves the property out.
 */
function fieldsOf(method) {
  const fields = maskedFields(method);
  return fields ? [", fields: ", JSON.stringify(fields)] : [];
}

function generateJs(schema) {
  write(schema, ".js", (out, { service, calls }) => {
    out.print("export const ", service.name, " = {");
    for (const { method, verb, path, onlyReads } of calls) {
      // Prints a line such as `getItem: { verb: "GET", path: "/items" },`.
      out.print(
        "  ",
        method.localName,
        ": { verb: ",
        out.string(verb),
        ", path: ",
        out.string(path),
        ...fieldsOf(method),
        onlyReads ? ", onlyReads: true }," : " },",
      );
    }
    out.print("};");
  });
}

function generateDts(schema) {
  write(schema, ".d.ts", (out, { service, calls }) => {
    // Imported as a type only, so the declarations load no code.
    const Call = out.import("Call", "#schema/call.js", true);
    out.print("export declare const ", service.name, ": {");
    for (const { method } of calls) {
      out.print(
        "  readonly ",
        method.localName,
        ": ",
        Call,
        "<",
        out.importJson(method.input),
        ", ",
        out.importJson(method.output),
        ">;",
      );
    }
    out.print("};");
  });
}

runNodeJs(
  createEcmaScriptPlugin({
    name: "protoc-gen-calls",
    version: "1",
    generateTs() {
      // Reached only when the target includes `ts`, for which there is no output here.
      throw new Error("use target=js+dts");
    },
    generateJs,
    generateDts,
  }),
);
