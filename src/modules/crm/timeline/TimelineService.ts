/*
 * Reads the events of a person and puts names to the ids in them. `events` brings the bare
 * entries, `resolveNames` adds names with one list request per kind of record, and
 * `fetchReference` loads a single record in full. The table `origins` says which path and which
 * response member belong to a kind. Failed name lookups are caught here and leave labels empty;
 * failures of the other calls are not caught here.
 */
import { TimelineService as calls } from "#schema/crm_timeline/crm_timeline_calls.js";
import type { TimelineEventJson } from "#schema/crm_timeline/crm_timeline_pb.js";
import { type AnyRecord, BaseService } from "@/core/services/BaseService";
import { mapActivityReference, mapDealReference, origins, type Reference } from "./timeline";

export type TimelineEntry = TimelineEventJson & { personName?: string; referenceLabel?: string };

/** What happened with people, and with the records they are involved in. */
export class TimelineService extends BaseService<TimelineEntry> {
  async events(personId: string, limit = 100): Promise<TimelineEventJson[]> {
    return (await this.call(calls.list, { personId, filter: { limit } })).timelineEventList ?? [];
  }

  async resolveNames(events: readonly TimelineEventJson[]): Promise<TimelineEntry[]> {
    // Drops missing and empty ids and sends repeated ones once.
    const idsOf = (values: (string | undefined)[]) => [...new Set(values.filter((id): id is string => Boolean(id)))];
    // The results keep the order of the requests: people first, then one map for each entry of
    // `origins`. An event of another origin starts no lookup and ends with an empty label.
    const [people, ...references] = await Promise.all([
      this.fetchNames("/pessoas", "personList", idsOf(events.map(({ personId }) => personId))),
      ...Object.entries(origins).map(([origin, { path, listKey }]) =>
        this.fetchNames(
          path,
          listKey,
          idsOf(events.filter((event) => event.origin === origin).map(({ referenceId }) => referenceId)),
        ),
      ),
    ]);
    const names = new Map(references.flatMap((found) => [...found]));
    return events.map((event) => ({
      ...event,
      personName: people!.get(event.personId ?? "") ?? "",
      referenceLabel: names.get(event.referenceId ?? "") ?? "",
    }));
  }

  async fetchNames(path: string, listKey: string, ids: string[]): Promise<Map<string, string>> {
    // Without ids there is nothing to name, so no request goes out.
    if (!ids.length) return new Map();
    try {
      // The limit equals the number of ids, so that a default page size cannot cut the answer
      // short.
      const { data } = await this.POST(`${path}/list`, { ids, filter: { limit: ids.length } });
      const records = ((data as AnyRecord | undefined)?.[listKey] ?? []) as AnyRecord[];
      return new Map(
        records.flatMap(({ id, name, title }) => (id ? [[String(id), String(name || title || "")] as const] : [])),
      );
    } catch (failure) {
      // A rejection here would make `Promise.all` in `resolveNames` fail as a whole; an empty map
      // costs just the names of this kind.
      console.warn(`[CRM/Timeline] não foi possível resolver os nomes de ${path}`, failure);
      return new Map();
    }
  }

  async fetchReference({ origin, referenceId }: TimelineEventJson): Promise<Reference | undefined> {
    // The cast is for the compiler alone: an unknown origin gives undefined, which the next line
    // catches.
    const kind = origins[origin as keyof typeof origins];
    if (!kind || !referenceId) return undefined;
    const { data } = await this.GET(`${kind.path}/${encodeURIComponent(referenceId)}`);
    const record = (data as AnyRecord | undefined)?.[kind.entityKey] as AnyRecord | undefined;
    return (
      record && {
        typeLabel: kind.label,
        ...(kind.entityKey === "deal" ? mapDealReference(record) : mapActivityReference(record)),
      }
    );
  }
}
