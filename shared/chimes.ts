// The sounds of timers, alarms and jobs, in the order of the sound menu. Documents store their ids,
// so an id always has to mean the same sound.

import type { LastChimes } from "./settings.ts";

export type ChimeGroup = "Chimes" | "Round" | "Loops";

export interface Chime {
  id: string;
  label: string;
  /** Base name of its WAV file. */
  file: string;
  /** A short chime plays once; a long one loops while a ring lasts. */
  kind: "short" | "long";
  group: ChimeGroup;
  note: string;
  /** One play-through. */
  seconds: number;
}

export type ChimeUse = "timer" | "alarm";

function short(
  id: string,
  label: string,
  group: ChimeGroup,
  note: string,
  seconds: number,
  file = `chime_${id}`,
): Chime {
  return { id, label, file, kind: "short", group, note, seconds };
}

function long(id: string, label: string, note: string, seconds: number): Chime {
  return { id, label, file: `loop_${id}`, kind: "long", group: "Loops", note, seconds };
}

export const CHIMES: readonly Chime[] = [
  short("bell", "Bell", "Chimes", "The original", 3.7, "timer"),
  short("ding", "Ding", "Chimes", "One bell", 1.5),
  short("trio", "Trio", "Chimes", "Three bells, rising", 1.8),
  short("marimba", "Marimba", "Chimes", "Three wooden notes", 1.3),
  short("rosewood", "Rosewood", "Chimes", "Three low wooden notes", 1.8),
  short("glass", "Glass", "Chimes", "One glass bar", 1.5),
  short("tock", "Tock", "Chimes", "One wooden note", 1),
  short("bloom", "Bloom", "Chimes", "Three bells at once", 1.5),
  short("sparkle", "Sparkle", "Chimes", "Four glass notes, rising", 1.8),
  short("sonar", "Sonar", "Round", "A ping and its echoes", 3),
  short("depth", "Depth", "Round", "A deeper ping", 3),
  short("droplet", "Droplet", "Round", "Two drops of water", 2.5),
  short("bubbles", "Bubbles", "Round", "Five bubbles, rising", 2.3),
  short("glide", "Glide", "Round", "One tone sliding up", 3),
  short("beacon", "Beacon", "Round", "Two slow breaths", 3),
  short("glow", "Glow", "Round", "A chord that blooms", 2.5),
  long("summit", "Summit", "Brass fanfare", 7.6),
  long("warhorn", "Warhorn", "Horn calls and war drums", 10),
  long("first_light", "First Light", "Harp and strings, gentle", 20.9),
  long("stormrider", "Stormrider", "Galloping strings", 12.8),
  long("nebula", "Nebula", "Synths and drums", 15),
  long("citadel", "Citadel", "Tolling bell and choir", 12),
  long("triumph", "Triumph", "Short major fanfare", 3.6),
  long("battle_stations", "Battle Stations", "The loudest", 6.9),
];

export const DEFAULT_CHIME = "bell";

export function chimeById(id: string): Chime {
  const find = (wanted: string) => CHIMES.find((known) => known.id === wanted);
  return find(id) ?? find(DEFAULT_CHIME)!;
}

export function isChimeId(value: unknown): value is string {
  return CHIMES.some((chime) => chime.id === value);
}

/** An item's own chime, else the one last chosen for its kind, else the default. */
export function resolveChime(sound: unknown, use: ChimeUse, last: LastChimes = {}): Chime {
  return chimeById(isChimeId(sound) ? sound : (last[use] ?? ""));
}
