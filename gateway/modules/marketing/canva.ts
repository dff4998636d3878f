/** Simulates a Canva account: designs in folders, and a page for editing them. */
import type { CanvaDesignJson, CanvaFolderJson } from "#schema/socialpost/socialpost_pb.js";
import { Content } from "../../core/content.ts";
import { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { definePage, demoPage, escapeHtml, publicAddress } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { path } from "../../core/rules.ts";
import { type Color, shapes, writePng } from "../../core/samples/picture.ts";
import type { Store } from "../../core/store.ts";
import { storeFile } from "../files/shared/contents.ts";
import { workingConnection } from "../integrations/shared/connections.ts";

/**
 * Kind of record that holds the designs, kept apart by company. The id is the record's key, and
 * the other fields are its data.
 */
const DESIGNS = "gateway.CanvaDesign";
const PAGE = "/canva";
const PER_PAGE = 8;

/**
 * A design as the rest of the code uses it; `keep` splits it into key and data, and `read` joins
 * them again.
 */
export interface Design {
  id: string;
  title: string;
  type: string;
  /**
   * Id of a folder, or empty for a design at the top level.
   */
  folder: string;
  isBrand?: boolean;
  pages: number;
  /**
   * Chooses the colours and also serves as the version in the picture's address, so it grows with
   * each change.
   */
  palette: number;
  /**
   * UTC time in ISO format; `newest` compares it as text, which gives the right order only while
   * every value has this format.
   */
  updatedAt: string;
}

const folders: CanvaFolderJson[] = [
  { id: "natal", name: "Natal" },
  { id: "vitrine", name: "Vitrine da semana" },
];

/**
 * Rows are title, type, folder and brand mark. The row's index gives the rest: index 7 becomes (7
 * % 3) + 1 = 2 pages and palette 7.
 */
const starting: Omit<Design, "id" | "updatedAt">[] = [
  ["Cesta de Natal", "post", "natal"],
  ["Contagem para o Natal", "story", "natal"],
  ["Horário de fim de ano", "feed", "natal"],
  ["Queijo da semana", "post", "vitrine"],
  ["Café moído na hora", "feed", "vitrine"],
  ["Doce de leite", "story", "vitrine"],
  ["Capa da página", "cover", ""],
  ["Aniversário da loja", "post", ""],
  ["Sorteio do mês", "feed", ""],
  ["Bastidores", "story", ""],
  ["Modelo de oferta", "post", "", true],
  ["Modelo de aviso", "feed", "", true],
].map(([title, type, folder, isBrand], index) => ({
  title: title as string,
  type: type as string,
  folder: folder as string,
  isBrand: Boolean(isBrand),
  pages: (index % 3) + 1,
  palette: index,
}));

const keep = (store: Store, orgId: string, { id, ...design }: Design) =>
  store.put(DESIGNS, orgId, { id, data: design as unknown as JsonObject });
/**
 * The id is spread last, so the record's key decides it whatever the data holds.
 */
const read = (store: Store, orgId: string): Design[] =>
  store.list(DESIGNS, orgId).map(({ id, data }) => ({ ...(data as unknown as Omit<Design, "id">), id }));

/**
 * Reads the company's designs, and stores the starting ones if it has none at all. A read-only
 * store must not be written to, so there the list stays empty.
 */
function designs({ store, orgId }: Context): Design[] {
  const known = read(store, orgId);
  if (known.length || store.readOnly) return known;
  const now = Date.now();
  // Storing in one transaction keeps a failure from leaving half a set, which the next call would
  // take for complete. Each design is dated three days before the previous one, so the last of the
  // twelve is 33 days old and the order above is also newest first.
  store.transaction(() =>
    starting.forEach((design, index) =>
      keep(store, orgId, { ...design, id: newId(), updatedAt: new Date(now - index * 86_400_000 * 3).toISOString() }),
    ),
  );
  return read(store, orgId);
}

/** The simulated service; each call checks that the company has a connection. */
const canva = defineCounterpart({
  name: "canva",
  title: "Canva",
  refusals: { LIMITE: "Limite de chamadas atingido. Tente de novo em um minuto." },
  decide: (_: object) => ({ ok: true }),
});

/**
 * The listing, import and creation functions await this before they touch designs, so a missing
 * connection or a refused call stops them before anything is read or stored.
 */
export async function reach(context: Context): Promise<void> {
  if (!workingConnection(context, "canva"))
    throw new Refusal(412, "NOT_CONNECTED", "Conecte a conta do Canva da empresa em Integrações.");
  try {
    const { refused } = await canva.ask(context, newId(), {});
    // Thrown inside the `try`, so this refusal passes through the `catch` below, which rethrows
    // whatever is not a `NoAnswer`.
    if (refused) throw invalid(`Canva: ${refused.text}`);
  } catch (error) {
    if (error instanceof NoAnswer) throw new Refusal(503, "UNAVAILABLE", error.message);
    throw error;
  }
}

/**
 * The palette in the query changes the address whenever the colours change, so a browser does not
 * show the old picture from its cache.
 */
const pictureOf = (orgId: string, { id, palette }: Pick<Design, "id" | "palette">) =>
  `/api/social-posts/canva/pictures/${orgId}/${id}?v=${palette}`;

const shown = (context: Context, { id, title, type, pages, palette, updatedAt }: Design): CanvaDesignJson => ({
  id,
  title,
  type,
  page_count: pages,
  updated_at: updatedAt,
  thumbnail_url: pictureOf(context.orgId, { id, palette }),
});

/** A page of the items, with the token for the next one. */
function pageOf<Item>(items: Item[], token = ""): { items: Item[]; continuation: string } {
  // The token is the position of the next item in base64url: "OA" stands for 8. Without a token
  // the list starts at 0.
  const start = token ? Number(Buffer.from(token, "base64url").toString()) : 0;
  // Written as a negation so that it also catches NaN, which a token that is not a number gives;
  // `start < 0` would let it through.
  if (!(start >= 0)) throw invalid("A página pedida não existe.", "continuation");
  // With ten items, the first page has 8 and the token for 8; the second has 2 and an empty token,
  // which tells the caller to stop.
  const end = start + PER_PAGE;
  return {
    items: items.slice(start, end),
    continuation: end < items.length ? Buffer.from(String(end)).toString("base64url") : "",
  };
}

const newest = (list: Design[]) => list.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt));

export async function listDesigns(
  context: Context,
  { q = "", continuation = "" }: { q?: string; continuation?: string },
  isBrand: boolean,
) {
  await reach(context);
  // An empty search matches every title, since each text includes the empty one.
  const wanted = q.trim().toLocaleLowerCase("pt-BR");
  // The brand mark may be absent, as in designs made by `newDesign`, so it is made a boolean
  // before it is compared.
  const found = newest(designs(context)).filter(
    (design) => Boolean(design.isBrand) === isBrand && design.title.toLocaleLowerCase("pt-BR").includes(wanted),
  );
  return pageOf(
    found.map((design) => shown(context, design)),
    continuation,
  );
}

export async function listFolder(
  context: Context,
  { folder_id: folderId = "", continuation = "" }: { folder_id?: string; continuation?: string },
) {
  await reach(context);
  // Folders appear at the top level only, ahead of the designs. Both share one paged list, so two
  // folders leave room for six designs on the first page.
  const inner = folderId ? [] : folders.map((folder) => ({ type: "folder", folder }));
  const own = newest(designs(context)).filter(({ folder, isBrand }) => folder === folderId && !isBrand);
  return pageOf([...inner, ...own.map((design) => ({ type: "design", design: shown(context, design) }))], continuation);
}

/**
 * Looks among the company's own stored designs, so an id of another company is not found. It does
 * not add the starting ones.
 */
function find({ store, orgId }: Context, id: string): Design {
  const design = read(store, orgId).find((one) => one.id === id);
  if (!design) throw notFound("Este design não existe mais no Canva.");
  return design;
}

/**
 * Each row has a background, a light tone and an accent, in the order `draw` takes them apart.
 */
const colors: [Color, Color, Color][] = [
  [
    [15, 118, 110],
    [204, 251, 241],
    [251, 191, 36],
  ],
  [
    [124, 58, 237],
    [237, 233, 254],
    [244, 114, 182],
  ],
  [
    [180, 83, 9],
    [254, 243, 199],
    [127, 29, 29],
  ],
  [
    [30, 64, 175],
    [219, 234, 254],
    [16, 185, 129],
  ],
  [
    [159, 18, 57],
    [255, 228, 230],
    [250, 204, 21],
  ],
];

function draw({ id, palette }: Pick<Design, "id" | "palette">): Buffer {
  // The palette may grow without limit, and the remainder keeps it within the five rows: palette 7
  // uses row 2.
  const [back, light, accent] = colors[palette % colors.length]!;
  // Moves the shapes by 0 to 0.39 according to the id, which must end in hexadecimal digits. An id
  // ending in "00ff" gives 255 % 40 = 15, so 0.15. The same id and palette give the same picture,
  // so an import matches its thumbnail.
  const shift = (Number.parseInt(id.slice(-4), 16) % 40) / 100;
  return writePng(
    shapes(
      back,
      light,
      [light, 0.3 + shift, 0.45, 0.24, 0.36],
      [accent, 0.3 + shift, 0.45, 0.14, 0.21],
      [back, 0.82 - shift, 0.8, 0.08, 0.12],
    ),
  );
}

/** Imports a design as a picture into the company's files. */
export async function importDesign(context: Context, id: string) {
  await reach(context);
  const design = find(context, id);
  const base64Content = draw(design).toString("base64");
  // The file holds the picture as drawn now; a later change of the design reaches the post only
  // through another import.
  const file = storeFile(context, {
    base64Content,
    fileName: `${design.title}.png`,
    name: design.title,
    contentType: "image/png",
    pathTable: "social_post_media",
    isPublic: true,
  });
  return { file, title: design.title };
}

/** Makes a design from a picture, and answers the address for editing it. */
export async function newDesign(context: Context, title: string) {
  await reach(context);
  const design: Design = {
    id: newId(),
    title: title || "Social Post",
    type: "post",
    folder: "",
    pages: 1,
    palette: 3,
    updatedAt: new Date().toISOString(),
  };
  keep(context.store, context.orgId, design);
  // The address carries company and id because the page finds the design by these two alone.
  return { id: design.id, editUrl: publicAddress(`${PAGE}?org=${context.orgId}&id=${design.id}`) };
}

path(
  "GET",
  "/social-posts/canva/pictures/{org}/{id}",
  ({ org, id }, { store }) =>
    new Content(draw(find(new Context(store, { orgId: String(org) }), String(id))), "image/png", "design.png"),
  { public: true },
);

path(
  "POST",
  "/public/canva",
  ({ org, id, title }, { store }) => {
    const context = new Context(store, { orgId: String(org) });
    const design = find(context, String(id));
    // Raising the palette changes both the colours and the picture's address. An empty title keeps
    // the old one, and the new time moves the design to the top of the lists.
    keep(store, context.orgId, {
      ...design,
      title: String(title || design.title).slice(0, 100),
      palette: design.palette + 1,
      updatedAt: new Date().toISOString(),
    });
    return {};
  },
  { public: true },
);

definePage(PAGE, (store, { url = "" }) => {
  // The request's address may be just a path, which `URL` cannot parse without a base; the host is
  // not used.
  const query = new URL(url, "http://localhost").searchParams;
  const [org, id] = [query.get("org") ?? "", query.get("id") ?? ""];
  // Searches directly instead of through `find`, which would throw, so that an unknown design
  // still gets a page with a message.
  const design = read(store, org).find((one) => one.id === id);
  const body = design
    ? `<form><input type="hidden" name="org" value="${escapeHtml(org)}"><input type="hidden" name="id" value="${escapeHtml(id)}">
       <p><img alt="" width="480" src="${escapeHtml(pictureOf(org, design))}"></p>
       <p><label>Título <input name="title" maxlength="100" value="${escapeHtml(design.title)}"></label></p><button>Trocar cores e guardar</button></form>`
    : "<p>Este design não existe.</p>";
  return demoPage({
    title: "Canva de demonstração",
    intro: "Aqui um design muda como na conta do Canva. Depois, atualize a imagem no post.",
    body,
    style: "img { max-width: 100%; border-radius: 8px; }",
    script: `document.querySelector("form")?.addEventListener("submit", async (event) => {
      event.preventDefault();
      await fetch("/api/public/canva", { method: "POST", body: JSON.stringify(Object.fromEntries(new FormData(event.target))) });
      location.reload();
    });`,
  });
});
