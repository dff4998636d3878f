/**
 * Finds names for chosen ids in layers: the id itself, then a name already known, then the one the
 * service returns, so a failed lookup still leaves something to show.
 */
export interface PickedItem {
  id: string;
  nome: string;
}
interface Register {
  crudListByIds: (ids: string[]) => Promise<unknown>;
}

/** The names behind chosen ids; what was deleted since shows as its id. */
export async function resolvePickerNames(
  ids: readonly string[],
  service: Register | undefined,
  known: readonly PickedItem[] = [],
): Promise<PickedItem[]> {
  const wanted = ids.filter(Boolean);
  if (!wanted.length) return [];
  // Also the answer when there is no service, the call fails or the result is no array.
  const first = wanted.map((id) => known.find((one) => one.id === id) ?? { id, nome: id });
  try {
    const found = await service?.crudListByIds(wanted);
    if (!Array.isArray(found)) return first;
    const byId = new Map(
      (found as { id?: string; nome?: string; descricao?: string }[]).map((record) => [record.id, record]),
    );
    // Walks the wanted ids, not the found records, so the order chosen is kept.
    return first.map((one) => {
      const record = byId.get(one.id);
      return record ? { id: one.id, nome: record.nome || record.descricao || one.id } : one;
    });
  } catch (failure) {
    console.error("CatalogFilterEditor: falha ao resolver nomes", failure);
    return first;
  }
}
