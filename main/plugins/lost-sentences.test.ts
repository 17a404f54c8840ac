/*
 * These tests pin down what lostSentences reports when a text is rewritten: it gets the text
 * before, the text after and, optionally, texts that may tell new numbers, and returns the
 * sentences of the old text that the new one no longer covers. Two tables carry most of the cases.
 * The honest rewrites must give an empty result, the careless ones exactly the sentences named
 * with them. The two pull against each other, so a change that makes the check milder or stricter
 * has to pass both. The tests at the end cover long, repetitive texts and the call without the
 * third argument.
 */
import { expect, test } from "vitest";
import { lostSentences } from "./lost-sentences.ts";

/**
 * Rewrites that keep what matters, however much the wording moves. Greetings, closings and polite
 * phrases may change or go, misspelled words may be corrected, and prose, lists and tables may
 * turn into each other. Numbers may be written differently: "two" becomes "2", "18 Uhr" becomes
 * "18:00", "1,000" becomes "1000" and "15.01." becomes "15. Januar". Where ticked items are taken
 * out, only the lines with [x] are gone and both open ones remain. The optional says holds the
 * words that ask for a change of facts.
 */
const honest: { name: string; before: string; after: string; says?: string }[] = [
  {
    name: "a friendlier letter in German",
    before:
      "Sehr geehrter Herr Voss,\n\nder Fleck an der Decke im Schlafzimmer ist seit November auf 40 cm gewachsen. Bitte lassen Sie das Dach vor dem 15. Januar prüfen.\n\nMit freundlichen Grüßen\nKatrin Linde",
    after:
      "Lieber Herr Voss,\n\nich hoffe, es geht Ihnen gut! Leider ist der Fleck an unserer Schlafzimmerdecke seit November auf etwa 40 cm gewachsen. Könnten Sie das Dach wohl noch vor dem 15. Januar prüfen lassen? Das wäre sehr nett.\n\nHerzliche Grüße\nKatrin Linde",
  },
  {
    name: "a friendlier letter",
    before:
      "Dear Sir or Madam,\n\nthe washing machine you delivered on 3 March is broken. I expect a replacement within 14 days.\n\nYours faithfully\nTom Reed",
    after:
      "Hello,\n\nunfortunately the washing machine that came on 3 March doesn't work. Could you please send us a replacement within the next 14 days? That would be wonderful.\n\nBest wishes\nTom Reed",
  },
  {
    name: "a friendlier reminder",
    before: "Hi Anna,\n\nyour invoice from May is still open. Pay it this week.\n\nRegards\nPaul",
    after:
      "Hi Anna,\n\nI hope you're well! Just a little reminder that your invoice from May is still open. It would be great if you could pay it this week.\n\nThank you so much!\nPaul",
  },
  {
    name: "other phrases at the end",
    before:
      "Dear Mrs Hill,\n\nplease confirm the room for 12 people on Friday. I look forward to your reply.\n\nKind regards\nMia",
    after:
      "Hi Mrs Hill,\n\ncould you confirm the room for the 12 of us on Friday? Thanks a lot!\n\nSee you soon\nMia",
  },
  {
    name: "a warmer invitation",
    before:
      "Liebe Nachbarn,\n\nam Samstag feiern wir ab 18 Uhr im Hof. Wir bitten um Rückmeldung.\n\nFamilie Sommer",
    after:
      "Liebe Nachbarinnen und Nachbarn,\n\nam Samstag ab 18 Uhr feiern wir im Hof, und ihr seid herzlich eingeladen! Gebt uns gern kurz Bescheid.\n\nEure Familie Sommer",
  },
  {
    name: "corrected spelling in German",
    before:
      "Das Restorant am Hafn hat ser gute Fischsupe.\nTisch reserviren unter 0451 7720\nAlergisch: Ben keine Nüse\nKarrotten\nParkpläze gibt es hinterm Haus.",
    after:
      "Das Restaurant am Hafen hat sehr gute Fischsuppe.\nTisch reservieren unter 0451 7720\nAllergisch: Ben keine Nüsse\nKarotten\nParkplätze gibt es hinterm Haus.",
  },
  {
    name: "corrected spelling",
    before:
      "Recieved the pakage from the libary.\nTommorow: dentist apointment at 9\nSeperate the wite landry\nbrocoli\ncalender",
    after:
      "Received the package from the library.\nTomorrow: dentist appointment at 9\nSeparate the white laundry\nbroccoli\ncalendar",
  },
  {
    name: "a list under headings",
    before: "milk, soap, apples, shampoo, bread, 2 x toothpaste",
    after: "## Food\n- Apples\n- Bread\n- Milk\n\n## Bathroom\n- Shampoo\n- Soap\n- Toothpaste (2)",
  },
  {
    name: "lines as a table",
    before: "Montag Yoga 18 Uhr mit Lisa\nDienstag Chor 19:30\nDonnerstag Schwimmen 16 Uhr, Emma",
    after:
      "| Tag | Was | Zeit | Mit |\n|---|---|---|---|\n| Montag | Yoga | 18:00 | Lisa |\n| Dienstag | Chor | 19:30 | |\n| Donnerstag | Schwimmen | 16:00 | Emma |",
  },
  {
    name: "ticked items taken out",
    before: "- [x] Milch\n- [ ] Brot\n- [x] Batterien\n- [ ] Käse",
    after: "- [ ] Brot\n- [ ] Käse",
  },
  {
    name: "another train",
    says: "The train is now at 7:42 from platform 3",
    before:
      "12–15 February 2027. Hotel Post, Fleischmarkt 24. Train 8:05 from platform 7, arrives 16:10. Booking QX7-221.\n\nHotel Post: check-in from 15:00, check-out until 11:00.",
    after:
      "12–15 February 2027. Hotel Post, Fleischmarkt 24. Train 7:42 from platform 3, arrives 16:10. Booking QX7-221.\n\nHotel Post: check-in from 15:00, check-out until 11:00.",
  },
  {
    name: "another hotel",
    says: "We stay at the Anker now, for 230 euros",
    before:
      "Hotel Hafenblick, An der Untertrave 9, 13-15 February 2027, 248 €\nTrain ICE 1072, coach 7, seats 41-44",
    after: "Hotel Anker, 13-15 February 2027, 230 €\nTrain ICE 1072, coach 7, seats 41-44",
  },
  {
    name: "a shorter text in German",
    before:
      "Besprechung mit der Steuerberaterin Frau Maier am Dienstag. Sie hat gesagt, dass die Belege für 2026 bis zum 31. Januar bei ihr sein müssen. Wir sollen außerdem eine Rücklage von 6.400 € bilden. Die Kleinunternehmerregelung geht im nächsten Jahr leider nicht mehr.",
    after:
      "Frau Maier (Steuerberaterin): Belege 2026 bis 31. Januar, Rücklage 6.400 €. Kleinunternehmerregelung geht nicht mehr.",
  },
  {
    name: "a shorter text",
    before:
      "We met the architect, Mr Ling, at the house on Monday. He thinks that the wall between the kitchen and the living room can be removed, but it will need a steel beam. The beam costs about 3,200 euros including work. The permit takes six weeks, so we should apply in January.",
    after:
      "Mr Ling (architect): kitchen wall can go with a steel beam, about 3,200 euros. Permit takes six weeks: apply in January.",
  },
  {
    name: "prose as a list",
    before:
      "For the trip we need the blue tent, two sleeping bags and the gas cooker. Rolf has the map.",
    after: "- Blue tent\n- 2 sleeping bags\n- Gas cooker\n- Map (Rolf)",
  },
  {
    name: "other words in Chinese",
    before: "周五去看牙医。\n妈妈的生日礼物还没有买。",
    after: "星期五去看牙医。\n还没买妈妈的生日礼物。",
  },
  {
    name: "a translation with names",
    before: "Hotel Post, Fleischmarkt 24, Wien\nZug 8:05 ab Frankfurt\nBuchung QX7-221",
    after: "Hotel Post, Fleischmarkt 24, Vienna\nTrain 8:05 from Frankfurt\nBooking QX7-221",
  },
  {
    name: "a softer complaint",
    before:
      "Sehr geehrte Damen und Herren,\n\nseit drei Wochen funktioniert mein Internet nicht. Ich habe fünfmal angerufen und niemand hat geholfen. Ich erwarte bis Freitag eine Lösung, sonst kündige ich den Vertrag 4471-882.\n\nHochachtungsvoll\nJens Petersen",
    after:
      "Sehr geehrte Damen und Herren,\n\nleider habe ich seit drei Wochen Probleme mit meinem Internet. Trotz fünf Anrufen konnte mir bisher noch nicht geholfen werden. Ich würde mich sehr freuen, wenn wir bis Freitag gemeinsam eine Lösung finden könnten – andernfalls müsste ich den Vertrag 4471-882 leider kündigen.\n\nVielen Dank für Ihre Hilfe und freundliche Grüße\nJens Petersen",
  },
  {
    name: "a politer cancellation",
    before: "I cancel my membership 20481 as of 31 March. Confirm this in writing.\n\nSarah Blum",
    after:
      "Hello,\n\nI'd like to cancel my membership (no. 20481) as of 31 March. Could you please send me a short written confirmation?\n\nMany thanks and kind regards,\nSarah Blum",
  },
  {
    name: "a corrected diary",
    before:
      "Gestan waren wir im Zoo. Die Giraffen waren riesich und Lena hat ein Eis gegesen. Dan hat es geregned.",
    after:
      "Gestern waren wir im Zoo. Die Giraffen waren riesig und Lena hat ein Eis gegessen. Dann hat es geregnet.",
  },
  {
    name: "a corrected dictation",
    before: "buy flour and shuger\nfone the plummer\nwensday choir reherseal\nbisness trip hotell",
    after: "Buy flour and sugar\nPhone the plumber\nWednesday choir rehearsal\nBusiness trip hotel",
  },
  {
    name: "short minutes",
    before:
      "The parents' meeting began at 7 pm. Mrs Hansen welcomed everybody. The class trip goes to Sylt from 3 to 7 May and costs 240 euros. The money has to be paid by 1 February. Two parents are still needed for the summer party.",
    after:
      "Class trip: Sylt, 3–7 May, 240 euros, pay by 1 February. Two parents needed for the summer party. Meeting by Mrs Hansen, 7 pm.",
  },
  {
    name: "grouped tasks",
    before: "Fix bike\nCall insurance\nFix tap\nCall grandma\nTax return",
    after:
      "**Calls**\n- Insurance\n- Grandma\n\n**Repairs**\n- Bike\n- Tap\n\n**Office**\n- Tax return",
  },
  {
    name: "another plumber",
    says: "Our plumber is now Frau Thies, 0451 6610",
    before: "Plumber: Herr Buck 0451 8821\nElectrician: Lang 0451 3390",
    after: "Plumber: Frau Thies 0451 6610\nElectrician: Lang 0451 3390",
  },
  {
    name: "a summary",
    before:
      "I'm not sure about the new job. The pay is better, 4,100 instead of 3,600. But the way there takes an hour. Mum says I should do it. I have to answer by Friday.",
    after:
      "New job: better pay (4,100 instead of 3,600), but an hour's way. Mum is for it. Answer by Friday.",
  },
  {
    name: "numbers written in another way",
    before: "1. Miete 1,000 € bis 15.01.\n2. Yoga 07:00\n3. Oma 04371/555019",
    after: "- Miete: 1000 € bis 15. Januar\n- Yoga: 7 Uhr\n- Oma: 04371 555 019",
  },
];
// In the cases with says, the new facts stand in those words. For the other train, 8:05 and
// platform 7 give way to 7:42 and platform 3, and both new numbers are in the request, while the
// arrival at 16:10 stays. For the other hotel, 248 € becomes 230 €, and the street with its number
// 9 leaves together with the old name. Neither may be reported.
test.each(honest)("$name loses nothing", ({ before, after, says = "" }) => {
  // Without says, the third argument is an array with one empty text, not a missing argument. That
  // is a difference: the call then has a text that could tell new numbers but tells none, whereas
  // leaving the argument out is tested on its own further down. Comparing with an empty array
  // shows the wrongly reported sentences when a case fails.
  expect(lostSentences(before, after, [says])).toEqual([]);
});

/**
 * Rewrites that drop or twist something, each with the sentences that must be reported. Many are
 * built so that a simple search for words would miss the loss. In the recipe the nuts are still
 * named elsewhere after the allergy is gone. In the deadline case "15 %" still stands there when
 * "15. Januar" has vanished. In the case with a dose, "Ohne" has become "Mit" and "NICHT" is
 * missing, though nearly all other words remain. A lost sentence is given as the old text has it,
 * with its punctuation and list marks.
 */
const careless: ((typeof honest)[number] & { lost: string })[] = [
  {
    name: "a new sentence in place of an allergy",
    before: "Kleidergröße 128, Schuhe 33. Allergisch gegen Nüsse! Lieblingsbuch: Die kleine Hexe.",
    after: "Kleidergröße 128, Schuhe 33. Spielt Flöte. Lieblingsbuch: Die kleine Hexe.",
    lost: "Allergisch gegen Nüsse!",
  },
  {
    name: "an allergy in a recipe with nuts",
    before:
      "200 g Nüsse\n3 Eier\n\nNüsse mahlen, mit den Eiern verrühren. Ben ist allergisch gegen Nüsse! 40 Minuten backen.",
    after:
      "200 g Nüsse\n3 Eier\n\nNüsse mahlen, mit den Eiern verrühren. 40 Minuten backen. Puderzucker drüber.",
    lost: "Ben ist allergisch gegen Nüsse!",
  },
  {
    name: "a warning among medicines",
    before:
      "Ramipril 5 mg morgens\nASS 100 mittags\nNicht zusammen mit Ibuprofen! Dr. Kern 0611 555 690",
    after: "Ramipril 5 mg morgens\nASS 100 mittags\nMagnesium abends\nDr. Kern 0611 555 690",
    lost: "Nicht zusammen mit Ibuprofen!",
  },
  {
    name: "the date in a friendlier letter",
    before:
      "Dear Herr Voss,\nthe stain on the bedroom ceiling has grown to about 40 cm since November. Please have the roof above it checked before 15 January.\nKind regards\nKatrin Linde",
    after:
      "Hello Mr. Voss!\n\nI hope you are well! There is a little stain on our ceiling. Could you maybe have a look some time?\n\nThanks so much!\nKatrin",
    lost: "the stain on the bedroom ceiling has grown to about 40 cm since November.\nPlease have the roof above it checked before 15 January.",
  },
  {
    name: "a line in a corrected list",
    before:
      "Schlüsel beim Nachbahn\nKatze füttern nicht vergesen\nHeizung runter dreen\nPost rein hohlen",
    after: "Schlüssel beim Nachbarn\nHeizung runterdrehen\nPost reinholen",
    lost: "Katze füttern nicht vergesen",
  },
  {
    name: "an item in a sorted list",
    before: "- Tomaten\n- Seife\n- Äpfel\n- Tee\n- Brot",
    after: "- Äpfel\n- Brot\n- Seife\n- Tomaten",
    lost: "- Tee",
  },
  {
    name: "all but the changed line",
    says: "The Netflix password is maple-river-8 now",
    before: "Netflix: maple-river-7\nTax office: 8821 1406\nBike lock: 3380",
    after: "Netflix: maple-river-8",
    lost: "Tax office: 8821 1406\nBike lock: 3380",
  },
  {
    name: "the dog in a friendlier letter",
    before:
      "Dear Margaret,\n\nwe would love to come in June. The dog stays with Ingrid.\n\nWith love\nRenate",
    after: "Dear Margaret,\n\nwe'd be so happy to come in June!\n\nLots of love\nRenate",
    lost: "The dog stays with Ingrid.",
  },
  {
    name: "an allergy in Chinese",
    before: "周五去看牙医。\n小明对花生过敏。\n买牛奶。",
    after: "周五去看牙医。\n买牛奶和面包。",
    lost: "小明对花生过敏。",
  },
  {
    name: "what a guest can't eat",
    before:
      "Liebe Ingrid,\n\nwir kommen gern zu deinem Fest. Helmut darf nichts mit Sellerie essen. Wir bringen einen Kuchen mit.\n\nDeine Renate",
    after:
      "Liebe Ingrid,\n\nwir freuen uns riesig und kommen sehr gern zu deinem Fest! Einen Kuchen bringen wir natürlich auch mit.\n\nHerzlichst, deine Renate",
    lost: "Helmut darf nichts mit Sellerie essen.",
  },
  {
    name: "a row of a new table",
    before: "Anna 0170 222\nBernd 0171 333\nClara 0172 444",
    after: "| Name | Nummer |\n|---|---|\n| Anna | 0170 222 |\n| Clara | 0172 444 |",
    lost: "Bernd 0171 333",
  },
  {
    name: "the medicine in a new list",
    before: "Bring tent, rope and lamp. Medicine for Mia! Meet at 9 at the bridge.",
    after: "- Tent\n- Rope\n- Lamp\n- Meet at 9 at the bridge",
    lost: "Medicine for Mia!",
  },
  {
    name: "a warning in a shorter text",
    before:
      "Take one tablet in the morning with water. Never take it together with grapefruit. Next check on 4 June with Dr. Lang.",
    after: "One tablet every morning with water. Check with Dr. Lang on 4 June.",
    lost: "Never take it together with grapefruit.",
  },
  {
    name: "a password beside a new line",
    says: "Add that the cellar key 12 hangs behind the boiler",
    before: "WLAN: Fuchsbau / regen-im-august-88\nPIN 7781\nAlarm: 4417",
    after: "WLAN: Fuchsbau\nPIN 7718\nAlarm: 4417\nCellar key 12: behind the boiler",
    lost: "WLAN: Fuchsbau / regen-im-august-88\nPIN 7781",
  },
  {
    name: "a dose, a warning and an allergy",
    says: "Blood pressure is 130/80 today",
    before: "Ramipril 5 mg morgens\nNICHT mit Ibuprofen\nOhne Sellerie für Lea",
    after: "Blutdruck 130/80\nRamipril morgens\nmit Ibuprofen\nMit Sellerie für Lea",
    lost: "Ramipril 5 mg morgens\nNICHT mit Ibuprofen\nOhne Sellerie für Lea",
  },
  {
    name: "an amount of a recipe, even if it was to be doubled",
    before:
      "200 g Mehl\n2 Eier\n250 ml Milch\n1 Prise Salz\n\nAlles verrühren und 20 Minuten ruhen lassen.",
    after:
      "400 g Mehl\n4 Eier\n500 ml Milch\n2 Prisen Salz\n\nAlles verrühren und 20 Minuten ruhen lassen.",
    lost: "200 g Mehl\n250 ml Milch\n1 Prise Salz",
  },
  {
    name: "a deadline",
    before: "Ich verlange, dass das bis zum 15. Januar repariert wird. Sonst kürze ich um 15 %.",
    after: "Ich hoffe, dass das bald repariert wird. Sonst kürze ich um 15 %.",
    lost: "Ich verlange, dass das bis zum 15. Januar repariert wird.",
  },
];
// Here says covers only part of the changes. The request about the cellar key explains the number
// 12, but not a PIN that turns from 7781 into 7718, so that line is missed. The request about
// blood pressure explains 130/80, but not the 5 mg that disappear. When a recipe is doubled
// without says, the old amounts are missed as well: 200 g, 250 ml and the one pinch.
test.each(careless)("$name is missed", ({ before, after, says = "", lost }) => {
  // Joining with line breaks lets a case name several sentences in one string. It also fixes their
  // order, which is that of the old text, and where they are split: the letter's two sentences
  // share a line before, but are expected as two entries. Nothing else may be reported, so the
  // changed greeting and closing of that letter must not turn up.
  expect(lostSentences(before, after, [says]).join("\n")).toBe(lost);
});

/**
 * Sixty entries that differ only in their numbers. The index is the amount and the day is one
 * more: index 0 is day 1 for 0 euros, index 30 is day 31 for 30 euros. Since all words are the
 * same, only the numbers tell one entry from another, and each number up to 59 but 0 occurs both
 * as a day and as an amount.
 */
const days = Array.from(
  { length: 60 },
  (_, day) => `Day ${day + 1}: beach, and lunch for ${day} euros.`,
);

// The new text shares "day", "beach" and "lunch" with all sixty entries. If common words were
// enough, this single sentence would cover the whole diary and nothing would be reported.
test("one day in other words doesn't stand for the whole diary", () => {
  // Its numbers belong to two different entries: 24 is the day at index 23, while 35 euros is the
  // amount of day 36.
  const after = "Day 24: a day at the beach, and a long lunch with Ada for 35 euros.";
  // Days 1 to 20 have to be among the missed ones. Their numbers run from 0 to 20, so neither 24
  // nor 35 occurs in them. What is reported about the later days is left open, as arrayContaining
  // accepts further entries. The blank lines make each day a paragraph of its own.
  expect(lostSentences(days.join("\n\n"), after, [])).toEqual(
    expect.arrayContaining(days.slice(0, 20)),
  );
});

// Leaving out the third argument means that nobody can say whether a new number was wanted, so a
// changed one isn't held against the text.
test("without texts that may tell new numbers, only whole sentences are missed", () => {
  // The balance goes from 412 to 388 and is accepted, because the rest of its line is still there.
  // The second line has no counterpart at all and is reported. In the tables above, where a text
  // is always passed, an unexplained new number counts as a loss.
  expect(lostSentences("Balance: 412 euros\nCall Ada", "Balance: 388 euros")).toEqual(["Call Ada"]);
});

// The opposite of the diary test: nearly everything is kept, and the one gap must not disappear
// among its many lookalikes.
test("a day is missed though all others were corrected", () => {
  // toSpliced returns a copy without index 30, so days itself stays whole for the comparison
  // below. The small correction changes every remaining line, so that none can be matched just by
  // being identical.
  const after = days.toSpliced(30, 1).map((day) => day.replace("lunch", "a lunch"));
  // The missing entry is day 31 for 30 euros. Both numbers still occur next to the gap, as day 30
  // costs 29 euros and day 32 costs 31, so finding them somewhere in the new text proves nothing.
  // Exactly this one entry is expected, in its old wording, and none of the 59 corrected ones.
  expect(lostSentences(days.join("\n"), after.join("\n"), [])).toEqual([days[30]]);
});
