/** Clocks of other places. Days are "YYYY-MM-DD" and times "HH:mm", as people there read them. */
export const USUAL_ZONE = "America/Sao_Paulo";

/** What people call the clocks that they use here. */
const places: Readonly<Record<string, string>> = {
  "America/Sao_Paulo": "Brasília",
  "America/Manaus": "Manaus",
  "America/Cuiaba": "Cuiabá",
  "America/Rio_Branco": "Rio Branco",
  "America/Noronha": "Fernando de Noronha",
  "America/Belem": "Belém",
  "Europe/Lisbon": "Lisboa",
};
export const usualZones = Object.keys(places);

/** "Lisboa"; of the many others, their place and its part of the world: "New York (America)". */
export function zoneText(zone = ""): string {
  const [region = "", ...rest] = zone.replaceAll("_", " ").split("/");
  return places[zone] ?? (rest.length ? `${rest.join(", ")} (${region})` : region);
}

const MINUTE = 60_000;
export const DAY = 86_400_000;

const clocks = new Map<string, Intl.DateTimeFormat>();

function clockOf(zone: string): Intl.DateTimeFormat {
  const known = clocks.get(zone);
  if (known) return known;
  const clock = new Intl.DateTimeFormat("en-CA", {
    timeZone: zone,
    hourCycle: "h23",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
  });
  clocks.set(zone, clock);
  return clock;
}

/** Whether the name stands for a zone that is known here. */
export function isZone(zone: string): boolean {
  try {
    clockOf(zone);
    return true;
  } catch {
    return false;
  }
}

interface Wall {
  day: string;
  time: string;
}

function readWall(moment: number, zone: string): Wall {
  const parts = Object.fromEntries(
    clockOf(zone)
      .formatToParts(moment)
      .map(({ type, value }) => [type, value]),
  );
  return { day: `${parts.year}-${parts.month}-${parts.day}`, time: `${parts.hour}:${parts.minute}` };
}

/** Appointments of a year begin at the same minutes again and again, and each look at a clock takes long. */
const MOST_KNOWN = 50_000;
const known = new Map<string, Wall>();

/** What clock and calendar of a place show at a moment. */
export function wallOf(moment: number | string, zone = ""): Readonly<Wall> {
  const time = typeof moment === "number" ? moment : Date.parse(moment);
  const key = `${Math.floor(time / MINUTE)} ${zone}`;
  const found = known.get(key);
  if (found) return found;
  if (known.size >= MOST_KNOWN) known.clear();
  const wall = readWall(time, zone || USUAL_ZONE);
  known.set(key, wall);
  return wall;
}

/** The wall clock's time as if it were UTC. */
const plain = ({ day, time }: Wall): number => Date.parse(`${day}T00:00:00Z`) + minutesOf(time) * MINUTE;

/** "14:30" as minutes since midnight; "24:00" is the end of the day. */
export const minutesOf = (time: string): number => {
  const [hours = 0, minutes = 0] = time.split(":").map(Number);
  return hours * 60 + minutes;
};

export const timeText = (minutes: number): string =>
  `${String(Math.floor(minutes / 60)).padStart(2, "0")}:${String(minutes % 60).padStart(2, "0")}`;

/** The moment at which a place shows this. A time that the change of clocks leaves out counts from before the change. */
export function momentOf(day: string, time = "00:00", zone = ""): number {
  const wanted = plain({ day, time });
  const offset = (moment: number) => plain(wallOf(moment, zone)) - Math.floor(moment / MINUTE) * MINUTE;
  const guess = wanted - offset(wanted);
  const moment = wanted - offset(guess);
  return plain(wallOf(moment, zone)) === wanted ? moment : Math.max(guess, moment);
}

export const addDay = (day: string, days = 1): string =>
  new Date(Date.parse(`${day}T00:00:00Z`) + days * DAY).toISOString().slice(0, 10);

/** Monday is 1, Sunday 7. */
export const weekdayOf = (day: string): number => new Date(`${day}T00:00:00Z`).getUTCDay() || 7;
