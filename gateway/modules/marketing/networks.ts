/** Simulates social networks: posts appear at /redes, where people can like, comment, click, or delete them. */
import type { SocialNetworkJson } from "#schema/socialpost/socialpost_pb.js";
import { getNetworkInfo } from "../../../src/modules/marketing/shared/networks.ts";
import { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";
import { forbidden, invalid, notFound, Refusal } from "../../core/errors.ts";
import { definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { path } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { boost, type Boost } from "./adNetworks.ts";

/**
 * Posts of all companies are stored under an empty company id, as the demo page shows them
 * together; `orgId` inside the post tells whose it is.
 */
const POSTS = "gateway.NetworkPost";
/**
 * An entry of this kind means that the network refuses posts. Its id is the network's name, and
 * its data stays empty.
 */
const REFUSING = "gateway.NetworkRefusing";
const NETWORKS_PATH = "/redes";

export interface Figures {
  likes: number;
  commentsCount: number;
  shares: number;
  saves: number;
  clicks: number;
  reach: number;
  impressions: number;
  views: number;
  profileVisits: number;
  follows: number;
}

/**
 * Sets each counter to zero, since adding to a missing one would give NaN.
 */
export const noFigures = (): Figures => ({
  likes: 0,
  commentsCount: 0,
  shares: 0,
  saves: 0,
  clicks: 0,
  reach: 0,
  impressions: 0,
  views: 0,
  profileVisits: 0,
  follows: 0,
});

/**
 * A post as stored. `at` is an ISO time in UTC, which the page sorts as text, and `paid` is
 * missing until the post is boosted.
 */
export interface NetworkPost extends Figures {
  id: string;
  orgId: string;
  network: SocialNetworkJson;
  account: string;
  text: string;
  media: string[];
  at: string;
  paid?: Boost;
}

/**
 * What the caller supplies; `decide` adds the id, company, time and zero figures.
 */
type Asked = Pick<NetworkPost, "network" | "account" | "text" | "media">;

/**
 * The id is the key of the entry and is left out of its data, so `networkPost` and `all` put it
 * back when reading.
 */
const keep = (store: Store, { id, ...post }: NetworkPost) =>
  store.put(POSTS, "", { id, data: post as unknown as JsonObject });
/**
 * Gives undefined for a post that has been deleted on the network.
 */
export const networkPost = (store: Store, id: string): NetworkPost | undefined => {
  const entry = store.get(POSTS, "", id);
  return entry && ({ ...entry.data, id } as unknown as NetworkPost);
};
const all = (store: Store): NetworkPost[] =>
  store.list(POSTS, "").map(({ id, data }) => ({ ...data, id }) as unknown as NetworkPost);

/** For sample data: adds an existing post. */
export const putOnNetwork = (store: Store, post: NetworkPost): void => void keep(store, post);

export const networks = defineCounterpart({
  name: "redes",
  title: "Redes sociais",
  timeoutSeconds: 20,
  refusals: {
    CONTEUDO: "A rede recusou o conteúdo do post.",
    LIMITE: "A conta chegou ao limite de publicações de hoje.",
  },
  decide: ({ network, account, text, media }: Asked, { store, orgId }: Context) => {
    // Checked before anything is stored, so a refused post leaves no entry behind.
    if (store.get(REFUSING, "", network)) return { refused: "CONTEUDO" as const };
    const id = newId();
    keep(store, { ...noFigures(), id, orgId, network, account, text, media, at: new Date().toISOString() });
    // The fragment equals the id of the post's `article` element, so the link leads to that post
    // on the page.
    return { externalPostId: id, externalUrl: `${NETWORKS_PATH}#${id}` };
  },
});

const removals = defineCounterpart({
  name: "redes-retirada",
  title: "Redes sociais: retirada de posts",
  timeoutSeconds: 20,
  refusals: { PRESO: "A rede não deixa apagar este post agora." },
  // A post that is already gone also counts as taken down, so repeating the request does no harm.
  decide: ({ id }: { id: string }, { store }: Context) => {
    if (store.get(POSTS, "", id)) store.remove(POSTS, "", id);
    return { gone: true };
  },
});
export const takeDown = (context: Context, id: string) => removals.askOnce(context, id, () => ({ id }));

const readings = defineCounterpart({
  name: "redes-metricas",
  title: "Métricas das redes sociais",
  timeoutSeconds: 20,
  refusals: { LIMITE: "A rede aceita poucas consultas por hora. Tente mais tarde." },
  // Carries no figures: the answer only shows that the network can be reached.
  decide: (_: object) => ({ ok: true }),
});
/** Checks that the figures of posts can be loaded; otherwise refuses. */
export async function reachFigures(context: Context): Promise<void> {
  try {
    const { refused } = await readings.ask(context, newId(), {});
    if (refused) throw invalid(refused.text);
  } catch (error) {
    // Silence of the network becomes a 503 with its own message. Other errors, including the
    // refusal thrown just above, pass unchanged.
    if (error instanceof NoAnswer) throw new Refusal(503, "UNAVAILABLE", error.message);
    throw error;
  }
}

/**
 * What each button adds to the figures. A single reaction also counts as one person reached and
 * one impression, so a like followed by a click gives 1 like, 1 click and a reach of 2.
 */
const steps: Record<string, Partial<Figures>> = {
  like: { likes: 1, reach: 1, impressions: 1 },
  comment: { commentsCount: 1, reach: 1, impressions: 1 },
  share: { shares: 1, reach: 1, impressions: 1 },
  click: { clicks: 1, reach: 1, impressions: 1 },
  crowd: {
    likes: 42,
    commentsCount: 9,
    shares: 6,
    saves: 3,
    clicks: 25,
    reach: 1000,
    impressions: 1300,
    views: 900,
    profileVisits: 30,
    follows: 4,
  },
};

// Serves both kinds of button on the demo page: a body with `network` switches that network
// between accepting and refusing, and any other body applies `step` to the post with the given
// `id`.
path(
  "POST",
  "/public/networks",
  ({ id, step, network }, { store }) => {
    // Returns before the post is looked up, since a switch sends no post id.
    if (network) {
      const name = String(network);
      if (store.get(REFUSING, "", name)) store.remove(REFUSING, "", name);
      else store.put(REFUSING, "", { id: name, data: {} });
      return {};
    }
    const post = networkPost(store, String(id));
    if (!post) throw notFound("Este post não está mais na rede.");
    if (step === "boost") {
      // Runs for the company that owns the post, as this public call has no company of its own.
      // The earlier boost is passed along, and without a result the request is refused before the
      // post is stored.
      post.paid = boost(new Context(store, { orgId: post.orgId }), post.paid);
      if (!post.paid) throw invalid("A empresa não tem uma conta do Meta Ads conectada.");
    }
    // A step without an entry in `steps`, such as "boost", changes no figures here.
    if (step === "remove") store.remove(POSTS, "", post.id);
    else for (const [name, more] of Object.entries(steps[String(step)] ?? {})) post[name as keyof Figures] += more;
    // Storing after a removal would bring the post back.
    if (step !== "remove") keep(store, post);
    return {};
  },
  { public: true },
);

/**
 * The keys are sent back as `step`, so each needs an entry in `steps` or its own branch in the
 * handler above. Their order is that of the buttons.
 */
const labels: Record<string, string> = {
  like: "Curtir",
  comment: "Comentar",
  share: "Compartilhar",
  click: "Clicar no link",
  crowd: "Um dia de movimento",
  boost: "Impulsionar com R$ 50",
  remove: "Apagar na rede",
};

function article({ id, network, account, text, media, at, likes, commentsCount, shares, reach }: NetworkPost): string {
  const { text: name, color } = getNetworkInfo(network);
  // Only paths under /api/ and http or https addresses become pictures; other entries are left out
  // without an error.
  const pictures = media
    .filter((address) => /^(\/api\/|https?:\/\/)/.test(address))
    .map((address) => `<img alt="" src="${escapeHtml(address)}">`)
    .join("");
  return `<article id="${id}"><strong style="color:${color}">${escapeHtml(name)}</strong> ${escapeHtml(account)} <time>${new Date(at).toLocaleString("pt-BR")}</time>
    <div class="pictures">${pictures}</div><p>${escapeHtml(text)}</p><small>${likes} curtidas · ${commentsCount} comentários · ${shares} compartilhamentos · alcance ${reach}</small>
    <p>${Object.entries(labels)
      .filter(([step]) => step !== "boost" || /FACEBOOK|INSTAGRAM/.test(network))
      .map(([step, label]) => `<button data-id="${id}" data-step="${step}">${label}</button>`)
      .join(" ")}</p></article>`;
}

definePage(NETWORKS_PATH, (store, { headers }) => {
  // Proxies commonly add one of these headers, so a request that carries any of them is taken as
  // coming from elsewhere and refused.
  if (headers.forwarded || headers["x-forwarded-for"] || headers.via)
    throw forbidden("As redes de demonstração só aparecem na própria máquina.");
  // ISO times in the same format sort correctly as text; comparing b with a puts the newest first,
  // and only 60 are shown.
  const posts = all(store)
    .toSorted((a, b) => b.at.localeCompare(a.at))
    .slice(0, 60);
  const switches = ["INSTAGRAM", "FACEBOOK", "LINKEDIN", "X", "TIKTOK", "THREADS"].map((name) => {
    // Must equal the `network` value of a post, because `decide` looks up the refusal by that full
    // name: "X" becomes "SOCIAL_NETWORK_X".
    const network = `SOCIAL_NETWORK_${name}`;
    const isRefusing = Boolean(store.get(REFUSING, "", network));
    return `<button data-network="${network}" aria-pressed="${isRefusing}">${escapeHtml(getNetworkInfo(network).text)}: ${isRefusing ? "recusa posts" : "aceita posts"}</button>`;
  });
  // One click listener serves all buttons by sending their data attributes as the body, either
  // `id` and `step` or `network`. Success reloads the page to show the new state, and a refusal
  // shows its message.
  return demoPage({
    title: "Redes sociais de demonstração",
    intro: "Nada sai desta máquina: aqui estão os posts como apareceriam nas redes.",
    body: `<p>${switches.join(" ")}</p>${posts.map(article).join("") || "<p>Nenhum post ainda.</p>"}`,
    style: `article { margin-top: 16px; padding: 16px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); } article p { white-space: pre-line; overflow-wrap: anywhere; }
      time, small { color: var(--muted); } .pictures { display: flex; flex-wrap: wrap; gap: 8px; margin-top: 8px; } .pictures img { height: 140px; border-radius: 6px; }`,
    script: `document.addEventListener("click", async ({ target }) => {
      if (!target.dataset?.step && !target.dataset?.network) return;
      const answer = await fetch("/api/public/networks", { method: "POST", body: JSON.stringify(target.dataset) });
      if (!answer.ok) return alert((await answer.json()).message);
      location.reload();
    });`,
  });
});
