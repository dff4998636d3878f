/**
 * The catalogue of an outside CRM, kept for five minutes. The key has to name the company and the connection, so that
 * nobody sees the choices of another one.
 */
const LIFETIME = 300_000;

interface CatalogSource<Catalog> {
  getCatalog(): Promise<Catalog>;
}

interface Entry {
  key: string;
  /** When the data came; 0 while they are asked for. */
  time: number;
  data?: unknown;
  pending?: Promise<unknown>;
}

const empty = (): Entry => ({ key: "", time: 0 });
let entry = empty();

export const limpaCacheCatalogo = (): void => void (entry = empty());

export function obtemCatalogo<Catalog>(
  service: CatalogSource<Catalog>,
  key: string,
  { forca = false } = {},
): Promise<Catalog> {
  if (!forca && entry.key === key) {
    if (entry.data && Date.now() - entry.time < LIFETIME) return Promise.resolve(entry.data as Catalog);
    if (entry.pending) return entry.pending as Promise<Catalog>;
  }
  const pending = service.getCatalog().then(
    (data) => {
      entry = { key, time: Date.now(), data };
      return data;
    },
    (failure: unknown) => {
      limpaCacheCatalogo();
      throw failure;
    },
  );
  entry = { key, time: 0, pending };
  return pending;
}
