// Signing out and removing this device. The user is always told first what would be lost.

import { useState } from "react";
import type { ForgetKeyPreview } from "../../shared/account.ts";
import { errorText } from "../lib/error-text.ts";
import { saveBeforeLeaving } from "../lib/open-doc.ts";
import {
  forgetKeyWarning,
  unsyncedSignOutMessage,
  type ForgetKeyAction,
  type Warning,
} from "./account-texts.ts";

/** The sign-out was stopped because the server doesn't have all changes yet. */
export interface HeldBack {
  pending: number;
  message: string;
  forgetKey: boolean;
}

export interface LeaveQuestion extends Warning {
  /** The text of the button. */
  action: string;
  onConfirm: () => void;
}

interface LeavingOptions {
  /** Another computer has a different key, and so has none of the changes made here. */
  hasOtherKey: boolean;
  onError: (message: string | null) => void;
  /** Called after each attempt, successful or not. */
  onTried: () => void;
}

const NOTHING_KNOWN: ForgetKeyPreview = { keyHolders: null };

export function useLeaving({ hasOtherKey, onError, onTried }: LeavingOptions) {
  const [work, setWork] = useState<"checking" | "signing-out" | null>(null);
  const [heldBack, setHeldBack] = useState<HeldBack | null>(null);
  const [question, setQuestion] = useState<LeaveQuestion | null>(null);

  const signOut = async (options?: { force: boolean; forgetKey: boolean }) => {
    setHeldBack(null);
    onError(null);
    setWork("signing-out");
    try {
      await saveBeforeLeaving();
      const outcome = await assistant.accountSignOut(options);
      if (!outcome.ok) {
        const { pending, message } = outcome;
        setHeldBack({ pending, message, forgetKey: options?.forgetKey === true });
      }
    } catch (failure) {
      onError(errorText(failure));
    }
    setWork(null);
    onTried();
  };

  const forgetKey = async (action: ForgetKeyAction) => {
    onError(null);
    setWork("checking");
    const preview = await assistant.accountForgetKeyPreview().catch(() => NOTHING_KNOWN);
    setWork(null);
    setQuestion({
      ...forgetKeyWarning({ ...preview, hasOtherKey }),
      action: action === "remove" ? "Remove this computer" : "Delete and sign out",
      onConfirm: () => void signOut({ force: false, forgetKey: true }),
    });
  };

  const leaveAnyway = ({ pending, forgetKey }: HeldBack) =>
    setQuestion({
      title: "Sign out anyway?",
      message: unsyncedSignOutMessage(pending, forgetKey),
      action: "Sign out anyway",
      onConfirm: () => void signOut({ force: true, forgetKey }),
    });

  return {
    work,
    heldBack,
    question,
    signOut: () => void signOut(),
    forgetKey: (action: ForgetKeyAction) => void forgetKey(action),
    leaveAnyway,
    closeQuestion: () => setQuestion(null),
  };
}
