/*
 * Shows the chosen tone on a button that opens a popover for hearing and choosing others. The menu
 * itself keeps only whether it is open and which tone length is listed, while the chosen tone
 * belongs to the caller and changes through onChange. A small hook asks the host to play a tone
 * and remembers its id until the tone's length has passed, so that its row can offer to stop it.
 * Closing the menu stops a tone that is still playing.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { CHIMES, chimeById, type Chime, type ChimeUse } from "../../../shared/chimes.ts";
import { Button } from "../../parts/Button.tsx";
import { Sign } from "../../parts/Glyph.tsx";
import { Segments } from "../../parts/Segments.tsx";
import { useDismiss } from "../../parts/use-dismiss.ts";

/**
 * Added to a tone's length, so a row doesn't go back to its play sign before the tone's nominal
 * end.
 */
const PREVIEW_GRACE_MS = 150;
const SIDES = [
  { value: "short", label: "Short" },
  { value: "long", label: "Long" },
] as const;

/** Scrolls the menu into view, since it may open below the visible part. */
function showWhole(menu: HTMLElement | null): void {
  // With "nearest", the page scrolls no further than needed, and not at all if the menu is already
  // in view. As a ref callback this also gets null when the popover is removed, hence the optional
  // call.
  menu?.scrollIntoView({ block: "nearest" });
}

interface SoundMenuProps {
  kind: ChimeUse;
  value: string;
  /**
   * The id of the tone that gets the "Last used" chip. It has no influence on which tone counts as
   * chosen.
   */
  lastUsed: string;
  onChange: (chimeId: string) => void;
}

export function SoundMenu({ kind, value, lastUsed, onChange }: SoundMenuProps) {
  const [open, setOpen] = useState(false);
  const [side, setSide] = useState<Chime["kind"]>("short");
  const { playing, preview, stop } = usePreview();
  const picker = useRef<HTMLDivElement>(null);
  const chosen = chimeById(value);

  const close = () => {
    setOpen(false);
    // The host is asked to stop only if a tone is thought to be playing.
    if (playing) stop();
  };
  useDismiss(open, picker, close);
  const toggle = () => {
    if (open) return close();
    // Set at each opening, so that the list starts on the side with the chosen tone, even if the
    // user was looking at the other side when the menu was last closed.
    setSide(chosen.kind);
    setOpen(true);
  };

  // Each row has two buttons: the first only starts or stops the preview, the second chooses the
  // tone. Choosing leaves the menu open, so several tones can be tried in turn.
  const row = (chime: Chime) => {
    const isPlaying = chime.id === playing;
    return (
      <div
        key={chime.id}
        className="row sound-row"
        data-chosen={chime.id === chosen.id || undefined}
      >
        <button
          type="button"
          className="sound-play"
          aria-label={isPlaying ? `Stop ${chime.label}` : `Preview ${chime.label}`}
          onClick={() => (isPlaying ? stop() : preview(chime))}
        >
          {isPlaying ? "❚❚" : <Sign text="▶" size={14} />}
        </button>
        <button
          type="button"
          className="row-open sound-choose"
          aria-pressed={chime.id === chosen.id}
          onClick={() => {
            onChange(chime.id);
            preview(chime);
          }}
        >
          <span className="row-text">
            {chime.label}
            <small>{chime.note}</small>
          </span>
          {chime.id === lastUsed && <span className="chip">Last used</span>}
          <small>{chime.seconds.toFixed(1)} s</small>
          <span className="sound-check">{chime.id === chosen.id && "✓"}</span>
        </button>
      </div>
    );
  };

  return (
    <div ref={picker} className="sound-menu">
      <Button className="sound-button" aria-haspopup="dialog" aria-expanded={open} onClick={toggle}>
        <small>Sound</small>
        {chosen.label}
        <span className="chip">{chosen.kind === "long" ? "Long" : "Short"}</span>
        <Sign text="▾" size={14} />
      </Button>
      {open && (
        <div
          ref={showWhole}
          className="popover start sound-popover"
          role="dialog"
          aria-label="Choose a sound"
        >
          <header>
            <Segments label="Tone length" value={side} options={SIDES} onChange={setSide} />
            <small>
              {side === "short" ? "A second or two, repeated" : "A loop that keeps playing"}
            </small>
          </header>
          <div className="sound-list">
            {chimeSections(side).map(([group, chimes]) => (
              <section key={group}>
                <h3 className="group-title">{group}</h3>
                {chimes.map(row)}
              </section>
            ))}
          </div>
          <footer>
            New {kind}s start with the tone your last {kind} used.
          </footer>
        </div>
      )}
    </div>
  );
}

/**
 * Gives pairs of a group's name and its tones. Groups come in the order in which they first appear
 * in CHIMES, and tones keep their order within the group, so the order of CHIMES decides the order
 * on screen.
 */
function chimeSections(kind: Chime["kind"]) {
  return [
    ...Map.groupBy(
      CHIMES.filter((chime) => chime.kind === kind),
      ({ group }) => group,
    ),
  ];
}

/** The host plays the sound, and this only remembers which one it is. */
function usePreview() {
  const [playing, setPlaying] = useState<string | null>(null);
  const play = (id: string) => void assistant.chimePreview(id).catch(() => {});

  // The cleanup cancels the previous timer when another tone starts. Otherwise the end of the
  // first tone would reset the row of the second one.
  useEffect(() => {
    if (!playing) return;
    // A tone of 1.5 seconds is shown as playing for 1500 + 150 = 1650 ms.
    const lengthMs = chimeById(playing).seconds * 1000 + PREVIEW_GRACE_MS;
    const timer = setTimeout(() => setPlaying(null), lengthMs);
    return () => clearTimeout(timer);
  }, [playing]);

  // When the menu is removed together with its screen, its sound stops too.
  const silence = useEffectEvent(() => playing && play(""));
  // The empty list makes the cleanup run at unmount instead of at each change of tone. The effect
  // event still sees the latest id, where a plain closure would keep the null of the first render.
  useEffect(() => () => void silence(), []);

  return {
    playing,
    preview: (chime: Chime) => {
      setPlaying(chime.id);
      play(chime.id);
    },
    stop: () => {
      setPlaying(null);
      play("");
    },
  };
}
