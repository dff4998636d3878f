import { globSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parse } from "vue/compiler-sfc";
import { expect, it } from "vitest";

/** Pages whose fields are gone in a moment, or only say what is to be shown. */
const shortFields = new Set([
  "src/modules/cash/Dre.vue",
  "src/modules/identity/maintenance/Jobs.vue",
  "src/modules/marketing/ads/AdsDashboard.vue",
  "src/modules/production/EstimateProduction.vue",
  "src/modules/production/ShopFloor.vue",
  "src/modules/services/HistoricoEquipamento.vue",
]);

/** Fields into which people write what they would have to write again. */
const fields = /^(Field|HtmlEditor|NumberBox|TextArea|TextBox|f-(html-editor|numberbox|text-area|textbox))$/;
/** A field by which a list is searched. */
const searches = /^(search|term|wanted|q$|.*filters?\b)|\.search$/;
/** These ask by themselves before typed work is lost. */
const frames = /^(CrudScreen|ConfigForm|StandardTable|f-crud-form|f-dialog)$|Dialog$/;
const guards = /(useLeaveGuard|useAddressedForm|\.guard)\(/;

interface Element {
  tag?: string;
  children?: Element[];
  props?: { name: string; value?: { content: string }; exp?: { content: string } }[];
}
interface Part {
  template?: Element;
  isGuarded: boolean;
  /** The components that it draws, by name. */
  parts: Map<string, string>;
}

const pathOf = (path: string, file: string) =>
  path.startsWith("@/") ? path.replace("@/", "src/") : join(dirname(file), path);

const known = new Map<string, Part>();
function read(file: string): Part {
  if (!known.has(file)) {
    const { descriptor } = parse(readFileSync(file, "utf8"), { filename: file });
    const script = descriptor.scriptSetup?.content ?? "";
    const imports = script.matchAll(/(?:import (\w+) from |const (\w+) = \w+\(\(\) => import\()"([^"]+\.vue)"/g);
    known.set(file, {
      template: descriptor.template?.ast as unknown as Element,
      isGuarded: guards.test(script),
      parts: new Map([...imports].map(([, name, late, path]) => [(name ?? late)!, pathOf(path!, file)])),
    });
  }
  return known.get(file)!;
}

/** The first field of a page, or of a part of it, about which nobody asks. */
function unguarded(file: string, around: readonly string[] = []): string | undefined {
  const { template, isGuarded, parts } = read(file);
  if (isGuarded || around.includes(file)) return undefined;
  const find = ({ tag = "", props = [], children = [] }: Element): string | undefined => {
    // A screen may stand in that of another module, which it finds by its name.
    const isScreen = tag === "component" && props.some(({ exp }) => exp?.content === "Pedido");
    if (frames.test(tag) || isScreen) return undefined;
    const bound = props.find(({ name }) => name === "model")?.exp?.content ?? "";
    if (fields.test(tag)) return bound && !searches.test(bound) ? `${file}: ${bound}` : undefined;
    const part = parts.get(tag);
    const inside = part?.startsWith("src/modules/") ? unguarded(part, [...around, file]) : undefined;
    return inside ?? children.map(find).find(Boolean);
  };
  return template && find(template);
}

it("pages ask before what people typed into them is lost", () => {
  const pages = globSync("src/modules/**/module.ts").flatMap((file) =>
    [...readFileSync(file, "utf8").matchAll(/load: \(\) => import\("([^"]+\.vue)"\)/g)].map(([, path]) =>
      pathOf(path!, file),
    ),
  );
  expect(pages.length).toBeGreaterThan(150);
  expect([...new Set(pages)].filter((page) => !shortFields.has(page)).flatMap((page) => unguarded(page) ?? [])).toEqual(
    [],
  );
});
