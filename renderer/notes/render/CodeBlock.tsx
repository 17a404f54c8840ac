import { useContext, useEffect, useState, type ReactNode } from "react";
import { NoteAddresses } from "../addresses.ts";

interface CodeBlockProps {
  language?: string | undefined;
  code: string;
  /** The same text in colour. */
  children: ReactNode;
}

export function CodeBlock({ language, code, children }: CodeBlockProps) {
  return (
    <div className="code">
      <div className="code-h">
        <span className="lang">{language ?? "text"}</span>
        <CopyButton text={code} />
      </div>
      <pre>{children}</pre>
    </div>
  );
}

function CopyButton({ text }: { text: string }) {
  const [copied, setCopied] = useState(false);
  const addresses = useContext(NoteAddresses);

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), 1200);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async () => {
    try {
      // In an open note, a picture's long address is replaced by a short name.
      await navigator.clipboard.writeText(addresses.restore(text));
      setCopied(true);
    } catch {
      // Copying has failed, so the button doesn't say "Copied".
    }
  };

  return (
    <button type="button" className="code-copy" onClick={() => void copy()}>
      {copied ? "copied" : "copy"}
    </button>
  );
}
