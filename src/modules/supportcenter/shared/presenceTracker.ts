/** Who is connected, from a snapshot and from what joins and leaves after it. */

interface PresenceEvent {
  user?: string;
  client?: string;
}

interface TrackerOptions {
  aoMudar?: () => void;
  /** Debounce: visitors who come back within this time do not count as gone. */
  esperaDaSaida?: number;
  agenda?: (work: () => void, delay: number) => unknown;
  cancela?: (handle: never) => void;
}

/**
 * A user is online while in `live` or in `leaving`. The last connection to go moves him from the
 * first to the second, where a timer removes him unless he joins again.
 */
export function criaRastreadorPresenca({
  aoMudar = () => undefined,
  esperaDaSaida = 10_000,
  agenda = setTimeout,
  cancela = clearTimeout,
}: TrackerOptions = {}) {
  // The open connections by user: with two tabs open, closing one leaves him online.
  let live = new Map<string, Set<string>>();
  const leaving = new Map<string, unknown>();
  // Exists only between `comecaRetrato` and the snapshot's arrival or failure.
  let buffer: [kind: "entra" | "sai", event: PresenceEvent][] | undefined;

  function stay(user: string) {
    if (!leaving.has(user)) return;
    cancela(leaving.get(user) as never);
    leaving.delete(user);
  }

  function join({ user = "", client = "" }: PresenceEvent) {
    if (!user) return;
    stay(user);
    live.set(user, (live.get(user) ?? new Set()).add(client));
  }

  function leave({ user = "", client = "" }: PresenceEvent) {
    const connections = live.get(user);
    // A leave for somebody not in `live` is ignored, so a repeated one does not start a second
    // timer.
    if (!connections) return;
    connections.delete(client);
    if (connections.size) return;
    live.delete(user);
    leaving.set(
      user,
      agenda(() => {
        leaving.delete(user);
        aoMudar();
      }, esperaDaSaida),
    );
  }

  const apply = (kind: "entra" | "sai", event: PresenceEvent) => (kind === "entra" ? join(event) : leave(event));
  const take = (kind: "entra" | "sai") => (event: PresenceEvent) => {
    // Applied at once and also noted: the snapshot will replace `live`, and the event must then be
    // applied again.
    buffer?.push([kind, event]);
    apply(kind, event);
    aoMudar();
  };

  return {
    online: () => new Set([...live.keys(), ...leaving.keys()]),
    comecaRetrato: () => void (buffer = []),
    retrato(entries: readonly { visitorId: string; connections?: readonly string[] }[] = []) {
      // Whoever is missing here drops out without the wait. An entry without connections still
      // counts as online, until any leave for that user.
      live = new Map(entries.map(({ visitorId, connections = [] }) => [visitorId, new Set(connections)]));
      // Cancels the departure of users whom the snapshot names; others in `leaving` keep their
      // running timer.
      for (const user of live.keys()) stay(user);
      const missed = buffer ?? [];
      buffer = undefined;
      for (const [kind, event] of missed) apply(kind, event);
      aoMudar();
    },
    // The noted events already took effect when they came, so they can be dropped.
    falhouRetrato: () => void (buffer = undefined),
    entrada: take("entra"),
    saida: take("sai"),
  };
}
