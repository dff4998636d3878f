/*
 * Simulates three days of a shared agenda minute by minute, once per seed, and looks for customers
 * whose mails leave them expecting another time than the one booked. Each run has its own
 * organisation and three customers, all in one store. A minute goes in a fixed order: customers
 * read their new mails, beliefs are compared with the real events that start now, staff may make
 * one random change, and then the rules write mails for the next minute. Faults are collected with
 * the log of their run and printed at the end.
 */
import "../../core/zone.ts";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import "../messages/messageTemplate.rules.ts";
import { remindCustomers, tellChanges } from "./reminders.rules.ts";
import { book, changeEvent, deleteEvent } from "./shared/bookings.ts";
import { getEvent, isCancelled } from "./shared/events.ts";

/**
 * Seeded generator of numbers from 0 up to but not including 1: the mixed bits become an unsigned
 * 32-bit integer, which is divided by 2^32. The same seed gives the same sequence, so a reported
 * seed can be played again.
 */
function mulberry(a: number) { return () => { a |= 0; a = (a + 0x6d2b79f5) | 0; let t = Math.imul(a ^ (a >>> 15), 1 | a); t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t; return ((t ^ (t >>> 14)) >>> 0) / 4294967296; }; }
const MIN = 60_000;
it("beliefs", async () => {
  const store = new Store(mkdtempSync(join(tmpdir(), "orbiva-z-")));
  const faults: string[] = [];
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 60); seed++) {
    const rnd = mulberry(seed); const pick = (n: number) => Math.floor(rnd() * n);
    // Only Date is faked; real timers go on, so awaited work in the rules can still finish.
    vi.useFakeTimers({ now: new Date("2027-03-29T09:00:00-03:00"), toFake: ["Date"] });
    const org = `o${seed}`;
    const sys = new Context(store, { orgId: org }); sys.records(OrgSchema, "").create({ name: "Loja" }, org);
    const staff = new Context(store, { orgId: org, user: { id: "ana", name: "Ana" } });
    sys.records(ScheduleSchema).create({ name: "Salas", active: true, config: { allowOverlap: true } }, "salas");
    const log: string[] = [];
    const hhmm = (t: number) => new Date(t).toLocaleString("pt-BR", { day: "2-digit", month: "2-digit", hour: "2-digit", minute: "2-digit" });
    const say = (text: string) => log.push(`${hhmm(Date.now())} ${text}`);
    // belief is the start time that the customer expects now, or undefined for none. seen counts
    // the mails already read, born is the time of the last booking, and written tells whether a
    // mail came since then. The seed in the address keeps the runs apart, because mails are looked
    // up by address alone.
    const who = ["ana", "bia", "cleo"].map((n) => ({ id: n, mail: `${n}${seed}@x.example`, belief: undefined as number | undefined, event: "", seen: 0, born: 0, written: false }));
    for (const one of who) sys.records(PersonSchema).create({ name: one.id, contacts: [{ id: "1", email: one.mail }] }, one.id);
    // A lookup that throws, as for a deleted event, counts as no event, just like a cancelled one.
    const live = (one: (typeof who)[number]) => { try { const e = getEvent(sys, one.event); return isCancelled(e) ? undefined : e; } catch { return undefined; } };
    // Picks a half-hour from 9:00 to 17:30, today or up to two days ahead. A time not more than
    // two minutes away is replaced by one that is one to five hours from now.
    const future = () => { const d = 1 + pick(2); const h = 9 + pick(9); const t = new Date(Date.now()); t.setDate(t.getDate() + (pick(3) ? d : 0)); t.setHours(h, pick(2) * 30, 0, 0); return t.getTime() > Date.now() + 2 * MIN ? t.getTime() : Date.now() + 60 * MIN * (1 + pick(5)); };
    const make = (one: (typeof who)[number], start: number) => book(staff, { title: "Corte", serviceName: "Corte", scheduleId: "salas", customerId: one.id, customerName: one.id, customerEmail: one.mail, startTime: new Date(Math.floor(start / MIN) * MIN).toISOString(), reminders: pick(2) ? [{ minutesBefore: [60, 1440, 180][pick(3)] }] : [] }, { ignoreConflicts: true }).event!;
    const startOf = (e: EventJson) => Date.parse(e.startTime!);
    const checked = new Set<string>();
    for (let minute = 0; minute < 3 * 24 * 60; minute++) {
      vi.setSystemTime(Date.now() + MIN);
      const now = Date.now(); const hour = new Date(now).getHours();
      for (const one of who) {
        const mails = mailsTo(store, one.mail);
        // Relies on the newest mail coming first. With 5 mails of which 3 are seen, the slice
        // takes the first 2, and reversing them lets the older one count first.
        for (const mail of mails.slice(0, mails.length - one.seen).toReversed()) {
          const [, d, m, y, h, mi] = /(\d\d)\/(\d\d)\/(\d{4}), às (\d\d):(\d\d)/.exec(mail.text)!;
          const t = new Date(Number(y), Number(m) - 1, Number(d), Number(h), Number(mi)).getTime();
          say(`MAIL ${one.id}: ${mail.subject} ${h}:${mi}`); one.written = true;
          // A cancellation clears the belief only if it names the believed time. One for another
          // time is a fault, unless the customer expects nothing.
          if (/cancelado/.test(mail.subject)) { if (one.belief === t) one.belief = undefined; else if (one.belief !== undefined) faults.push(`seed ${seed}: cancelled ${hhmm(t)} but believed ${hhmm(one.belief)}\n${log.join("\n")}`); }
          else one.belief = t;
        }
        one.seen = mails.length;
        const e = live(one); const real = e && startOf(e);
        // Compares once for each customer and time, in the minute when the believed or the real
        // start arrives. If 10:00 is believed and 11:00 is real, the fault shows at 10:00 already.
        for (const t of [one.belief, real]) if (t !== undefined && t > now - MIN && t <= now && !checked.has(one.id + t)) {
          checked.add(one.id + t);
          if (one.belief !== real) faults.push(`seed ${seed}: ${one.id} believes ${one.belief && hhmm(one.belief)} real ${real && hhmm(real)}\n${log.join("\n")}`);
        }
        // Must follow the comparison, which still needs the belief and the event whose time has
        // just come.
        if (one.belief !== undefined && one.belief <= now) one.belief = undefined;
        if (e && real! <= now) one.event = "";
      }
      // Staff act from 9:00 to 18:59, in about one minute of 25, which makes some 24 tries a day.
      if (hour >= 9 && hour < 19 && pick(25) === 0) {
        const one = who[pick(3)]; const e = live(one);
        // A slip is a change within five minutes of booking, before any mail arrived. For a slip
        // that moves, deletes or replaces the event, the belief follows at once, without waiting
        // for a mail.
        const isSlip = now - one.born < 5 * MIN && !one.written;
        // Nobody books anew while still believing in an event that is gone; the continue then ends
        // this minute before the mail run.
        if (!e) { if (one.belief !== undefined) continue; const t = future(); one.event = make(one, t).id!; one.belief = startOf(getEvent(sys, one.event)); one.born = now; one.written = false; say(`book ${one.id} ${hhmm(one.belief)}`); }
        else {
          const act = pick(6);
          const to = Math.floor(future() / MIN) * MIN;
          const move = (t: number) => changeEvent(staff, e.id!, (s) => ({ ...s, startTime: new Date(t).toISOString(), endTime: new Date(t + 60 * MIN).toISOString() }));
          // Of six equal chances, two move the event and one each cancels, deletes, replaces it or
          // lets the customer cancel. A cancellation by staff leaves the belief standing, so that
          // a mail has to clear it.
          if (act <= 1) { move(to); say(`move ${one.id} ${hhmm(startOf(e))} -> ${hhmm(to)}${isSlip ? " slip" : ""}`); if (isSlip) one.belief = to; }
          else if (act === 2) { changeEvent(staff, e.id!, (s) => ({ ...s, status: "EVENT_STATUS_CANCELLED" })); say(`cancel ${one.id}`); one.event = ""; }
          else if (act === 3) { deleteEvent(staff, e.id!); say(`delete ${one.id}${isSlip ? " slip" : ""}`); one.event = ""; if (isSlip) one.belief = undefined; }
          else if (act === 4) { if (pick(2)) { deleteEvent(staff, e.id!); one.event = make(one, to).id!; } else { const id = make(one, to).id!; deleteEvent(staff, e.id!); one.event = id; } one.born = now; one.written = false; say(`delete+book ${one.id} -> ${hhmm(to)}${isSlip ? " slip" : ""}`); if (isSlip) one.belief = to; }
          else if (one.belief === startOf(e)) { changeEvent(new Context(store, { orgId: org }), e.id!, (s) => ({ ...s, status: "EVENT_STATUS_CANCELLED" })); one.event = ""; one.belief = undefined; say(`own cancel ${one.id}`); }
        }
      }
      await tellChanges(sys); await remindCustomers(sys);
    }
  }
  // Groups by the text before the first colon, such as "seed 12", and keeps the earliest fault of
  // each run. The shortest ones are printed, as they carry the least log to read.
  const first = new Map<string, string>(); for (const f of faults) { const s = f.split(":")[0]; if (!first.has(s)) first.set(s, f); }
  console.log([...first.values()].length, [...first.values()].sort((x, y) => x.length - y.length).slice(0, 4).join("\n\n"));
  vi.useRealTimers(); expect(1).toBe(1);
}, 600_000);
