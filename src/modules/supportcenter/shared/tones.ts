/** The sounds of conversations, made by the browser itself. */
import { isSilent, oscillate, prepareSound, soundOutput } from "@/core/kit/media/sound";

interface Note {
  /** Seconds from the beginning, and how long. */
  t: number;
  d: number;
  f: number;
  /** The pitch to which it glides. */
  to?: number;
  type?: OscillatorType;
  g?: number;
}

type Tones = Record<string, Note[]>;

const repeated = (notes: Note[], times: number, every: number): Note[] =>
  Array.from({ length: times }, (_, turn) => notes.map((note) => ({ ...note, t: note.t + turn * every }))).flat();

/** For customers who wait. */
export const ringTones: Tones = {
  sino: repeated(
    [
      { t: 0, d: 0.5, f: 880 },
      { t: 0.25, d: 0.6, f: 660 },
    ],
    2,
    1,
  ),
  telefone: repeated(
    [
      { t: 0, d: 0.4, f: 440, type: "triangle" },
      { t: 0, d: 0.4, f: 480, type: "triangle", g: 0.7 },
    ],
    3,
    0.6,
  ),
  marimba: repeated(
    [
      { t: 0, d: 0.25, f: 523 },
      { t: 0.15, d: 0.25, f: 659 },
      { t: 0.3, d: 0.35, f: 784 },
    ],
    2,
    0.8,
  ),
  subida: repeated([{ t: 0, d: 0.5, f: 420, to: 840 }], 2, 0.7),
};

/** For new messages. */
export const messageTones: Tones = {
  gota: [{ t: 0, d: 0.14, f: 1200, to: 700 }],
  toque: [
    { t: 0, d: 0.12, f: 740 },
    { t: 0.1, d: 0.2, f: 988 },
  ],
  suave: [{ t: 0, d: 0.35, f: 587, g: 0.7 }],
  bolha: [
    { t: 0, d: 0.1, f: 500, to: 900 },
    { t: 0.09, d: 0.12, f: 700, to: 1100, g: 0.8 },
  ],
};

/** What the system itself plays. */
const signalTones: Tones = {
  enviado: [{ t: 0, d: 0.06, f: 900, g: 0.4 }],
  fim: [{ t: 0, d: 0.3, f: 440, to: 220 }],
  /** For an incoming call. */
  ring: repeated(
    [
      { t: 0, d: 0.4, f: 480, type: "triangle" },
      { t: 0, d: 0.4, f: 620, type: "triangle", g: 0.6 },
    ],
    2,
    0.55,
  ),
  /** For an outgoing call that rings at the other side. */
  ringback: [{ t: 0, d: 1, f: 425, g: 0.35 }],
};

export const RING_TONE = "sino";
export const MESSAGE_TONE = "toque";
export const VOLUME = 70;

const tables = [ringTones, messageTones, signalTones];
const captions: Record<string, string> = {
  sino: "Sino",
  telefone: "Telefone",
  marimba: "Marimba",
  subida: "Subida",
  gota: "Gota",
  toque: "Toque",
  suave: "Suave",
  bolha: "Bolha",
};

export const toneOptions = (tones: Tones) =>
  Object.keys(tones).map((value) => ({ value, text: captions[value] ?? value }));

/** A tone that the preferences name; one that no longer exists gives way to the usual one. */
export const knownTone = (name: string | undefined, tones: Tones, usual: string): string =>
  name && Object.hasOwn(tones, name) ? name : usual;

const PEAK = 0.32;
const SILENCE = 0.0001;

export function playTone(name: string, volume: number): GainNode | undefined {
  const notes = tables.find((tones) => Object.hasOwn(tones, name))?.[name];
  if (!notes) throw new Error(`toque desconhecido: ${name}`);
  prepareSound();
  if (isSilent() || volume <= 0) return undefined;
  const context = soundOutput();
  const master = context.createGain();
  master.connect(context.destination);
  // If the browser blocks sound for now, drop the tone, so that missed ones do not all sound later.
  setTimeout(() => context.state !== "running" && master.disconnect(), 1000);
  const peak = PEAK * (Math.min(volume, 100) / 100);
  for (const { t, d, f, to, type = "sine", g = 1 } of notes) {
    const [start, end] = [context.currentTime + t, context.currentTime + t + d];
    const [oscillator, gain] = [oscillate(start, end), context.createGain()];
    oscillator.type = type;
    oscillator.frequency.setValueAtTime(f, start);
    if (to) oscillator.frequency.exponentialRampToValueAtTime(to, end);
    gain.gain.setValueAtTime(SILENCE, start);
    gain.gain.exponentialRampToValueAtTime(peak * g, start + Math.min(0.02, d / 3));
    gain.gain.exponentialRampToValueAtTime(SILENCE, end);
    oscillator.connect(gain).connect(master);
  }
  return master;
}
