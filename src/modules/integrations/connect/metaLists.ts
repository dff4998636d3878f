/** The pages and pixels of a Meta account, read with the user's own access. */
import { settings } from "@/core/settings";
import type { ProviderProfile } from "./appliers";

/**
 * The reason for a failure may come as plain text in `error`, as an object with a message, or in
 * the top-level `message`; `reasonOf` reads all three shapes.
 */
interface Answer {
  data?: ProviderProfile[];
  error?: { message?: string } | string;
  message?: string;
}

/**
 * A body that is not JSON becomes an empty object, so callers can still decide by `ok`. A failed
 * connection does throw, and each caller catches it.
 */
async function ask(path: string, fields: string, token: string): Promise<{ ok: boolean; body: Answer }> {
  const answer = await fetch(
    `${settings.metaGraphUrl}/${path}?fields=${fields}&access_token=${encodeURIComponent(token)}`,
  );
  return { ok: answer.ok, body: (await answer.json().catch(() => ({}))) as Answer };
}

/**
 * For { error: { message: "x" } } this gives "x", for { error: "y" } it gives "y". With neither it
 * falls back to `message`, which may be undefined.
 */
const reasonOf = ({ error, message }: Answer) => (typeof error === "string" ? error : error?.message) || message;

/**
 * Asks for the businesses first, then for the pixels of one business after another. Only a failure
 * of the first step is returned as `error`.
 */
export async function listMetaPixels(token: string): Promise<{ pixels: ProviderProfile[]; error: string }> {
  if (!token) return { pixels: [], error: "" };
  try {
    const businesses = await ask("me/businesses", "id,name", token);
    if (!businesses.ok)
      return { pixels: [], error: reasonOf(businesses.body) || "Falha ao listar Business Managers da Meta" };
    const pixels: ProviderProfile[] = [];
    for (const { id, name } of businesses.body.data ?? []) {
      if (!id) continue;
      // One business that cannot be read must not cost the pixels of the others, so its failure
      // stays inside the loop.
      try {
        const { ok, body } = await ask(`${String(id)}/adspixels`, "id,name", token);
        if (!ok) continue;
        for (const pixel of body.data ?? [])
          if (pixel.id) pixels.push({ pixelId: pixel.id, pixelName: pixel.name, businessId: id, businessName: name });
      } catch (failure) {
        console.error("Meta Pixel: falha ao listar pixels do business", id, failure);
      }
    }
    return { pixels, error: "" };
  } catch (failure) {
    console.error("Erro ao buscar pixels da Meta:", failure);
    return { pixels: [], error: (failure as Error).message || "Erro ao listar pixels da Meta" };
  }
}

/**
 * Every failure ends as an empty list, so to the caller it looks the same as an account without
 * pages.
 */
export async function listFacebookPages(token: string): Promise<ProviderProfile[]> {
  if (!token) return [];
  try {
    const { ok, body } = await ask("me/accounts", "id,name,access_token,picture", token);
    if (!ok) throw new Error(reasonOf(body));
    return body.data ?? [];
  } catch (failure) {
    console.error("Erro ao buscar páginas do Facebook:", failure);
    return [];
  }
}
