/**
 * German. The common part only, and this program's own additions; everything else shows in English.
 * The person is "Sie" in the update notice, the approval and team notes, the switches' descriptions, the dialog that studies a
 * website and the lead of the design styles, and "du" everywhere else and in whatever is added. What is sent to the agent says "du".
 * Buttons are infinitives with the verb last, what runs now is "wird ..." or "läuft", what is done begins with the participle.
 *
 * chat: Chat · agent: Agent · helper: Helfer · team of agents: Agenten-Team · skill: Skill · engine: Engine · model: Modell
 * approval: Freigabe · to allow: erlauben · accept all: alles akzeptieren · plan (paid): Tarif · plan (steps): Plan
 * allowance: Kontingent · balance: Guthaben · top-up: Aufladung · credits: Credits · tokens: Tokens · AI: KI
 * folder: Ordner · file: Datei · attachment: Anhang · preview: Vorschau · side panel: Seitenbereich · deck: Präsentation
 * brand book: Markenhandbuch · design style: Designstil · original version: eigenständige Version · screen: Ansicht
 * connection: Verbindung · account: Konto · computer: Computer · try again: noch einmal versuchen
 */
import type { Catalog } from '../lookup';

/**
 * A key is the English sentence character for character: "’" and "'" differ, as do "…" and "...",
 * and a changed English sentence needs its key changed too. Placeholders keep their English names
 * but may move, as {n} does in the sentence on chats that could not be deleted. One and many are
 * separate keys, such as "1 image remaining" and "{n} images remaining". A space at the end, as
 * after "style for", belongs to the text, because more is written behind it. The name
 * reverse-engineer stays untranslated inside the requests, since it names the skill to use.
 */
const de: Catalog = {
  // General texts
  'Agent Vantle {v} fixes most problems: click Update now at the top of the window, or restart the app to install it.':
    'Agent Vantle {v} behebt die meisten Probleme: Klicken Sie oben im Fenster auf Jetzt aktualisieren oder starten Sie die App neu, um diese Version zu installieren.',
  'Automatic model choice': 'Automatische Modellwahl',
  'Ask first': 'Zuerst fragen',
  'The agent asks before it edits files or runs commands.': 'Der Agent fragt, bevor er Dateien ändert oder Befehle ausführt.',
  'Auto-edit': 'Automatisch bearbeiten',
  'File edits in the project run without asking. Commands still ask.':
    'Dateien im Projekt werden ohne Rückfrage geändert. Vor Befehlen wird weiterhin gefragt.',
  'Full auto': 'Vollautomatisch',
  'Edits and commands run without asking. Risky commands and anything outside the project still ask.':
    'Änderungen und Befehle laufen ohne Rückfrage. Vor riskanten Befehlen und allem außerhalb des Projekts wird weiterhin gefragt.',
  Approvals: 'Freigaben',
  'Choose how actions are approved': 'Festlegen, wie Aktionen freigegeben werden',
  'Only you can change this. It applies at once.': 'Nur Sie können das ändern. Es gilt sofort.',
  Reserved: 'Reserviert',
  'of your free trial left': 'deines kostenlosen Testkontingents übrig',
  'One-time allowance. It does not renew.': 'Einmaliges Kontingent. Es erneuert sich nicht.',
  'Renews with your next confirmed payment.': 'Erneuert sich mit deiner nächsten bestätigten Zahlung.',
  'Your monthly allowance becomes available once this period’s payment is confirmed.':
    'Dein Monatskontingent steht bereit, sobald die Zahlung für diesen Zeitraum bestätigt ist.',
  'Change plan': 'Tarif ändern',
  'Choose a plan': 'Tarif wählen',
  'Top-up balance': 'Aufladeguthaben',
  'Your monthly allowance is used first. Your top-up balance pays only after it runs out, and it never expires.':
    'Zuerst wird dein Monatskontingent verbraucht, erst danach dein Aufladeguthaben. Es verfällt nie.',
  'of your top-up balance left': 'deines Aufladeguthabens übrig',
  'No top-up balance yet': 'Noch kein Aufladeguthaben',
  '1 top-up · last added {date}': '1 Aufladung · zuletzt am {date}',
  '{n} top-ups · last added {date}': '{n} Aufladungen · zuletzt am {date}',
  'Top-up balance: {n}% left': 'Aufladeguthaben: {n} % übrig',
  'A top-up adds allowance that is used after your monthly allowance and stays until you use it.':
    'Eine Aufladung bringt zusätzliches Guthaben. Es wird nach deinem Monatskontingent genutzt und bleibt, bis du es verbrauchst.',
  'Your monthly allowance is used. Requests now draw on your top-up balance.':
    'Dein Monatskontingent ist aufgebraucht. Anfragen laufen jetzt über dein Aufladeguthaben.',
  'Your top-up balance is used.': 'Dein Aufladeguthaben ist aufgebraucht.',
  'Waiting. It starts paying once your monthly allowance is used.': 'Wartet noch. Es wird genutzt, sobald dein Monatskontingent aufgebraucht ist.',
  'By model': 'Nach Modell',
  'Share of this period’s usage. Automatic mode picks the model per step.':
    'Anteil an der Nutzung in diesem Zeitraum. Der Automatikmodus wählt das Modell für jeden Schritt.',
  'Not available on {plan}': 'Im Tarif {plan} nicht verfügbar',
  today: 'heute',
  'in 1 day': 'in 1 Tag',
  'in {n} days': 'in {n} Tagen',
  'AI images': 'KI-Bilder',
  'Searching real, licensed photography is included, unlimited, and never uses your image allowance.':
    'Die Suche nach echten, lizenzierten Fotos ist unbegrenzt enthalten und verbraucht nichts von deinem Bildkontingent.',
  'Image generation is included with a paid plan.': 'In kostenpflichtigen Tarifen ist die Bilderstellung enthalten.',
  'Your image allowance becomes available once this period’s payment is confirmed.':
    'Dein Bildkontingent steht bereit, sobald die Zahlung für diesen Zeitraum bestätigt ist.',
  '1 image remaining': '1 Bild übrig',
  '{n} images remaining': '{n} Bilder übrig',
  '{used} of {limit} used': '{used} von {limit} genutzt',
  'AI images used': 'Genutzte KI-Bilder',
  'The last update did not finish, so Agent Vantle is still on this version.':
    'Das letzte Update wurde nicht abgeschlossen, deshalb läuft Agent Vantle noch in dieser Version.',
  'Download and install again': 'Neu herunterladen und installieren',
  'Session ID: {code}': 'Sitzungs-ID: {code}',
  'Copy session ID {code}': 'Sitzungs-ID {code} kopieren',
  'Session ID {code} copied.': 'Sitzungs-ID {code} kopiert.',

  // While images are generated
  'Generating image': 'Bild wird erstellt',
  'Generating {n} images': '{n} Bilder werden erstellt',
  'About {n} seconds': 'Etwa {n} Sekunden',
  'Almost there…': 'Gleich fertig…',
  'Taking longer than usual. Still working.': 'Dauert länger als sonst, läuft aber noch.',
  'The image could not be generated.': 'Das Bild konnte nicht erstellt werden.',
  '{n} images could not be generated.': '{n} Bilder konnten nicht erstellt werden.',
  'Image ready': 'Bild fertig',
  '{n} images ready': '{n} Bilder fertig',
  'Pause animation': 'Animation anhalten',
  'Play animation': 'Animation abspielen',
  'Please try generating the image again.': 'Bitte versuche noch einmal, das Bild zu erstellen.',

  // Image viewer and own messages
  'Image viewer': 'Bildbetrachter',
  Close: 'Schließen',
  'Previous image': 'Vorheriges Bild',
  'Next image': 'Nächstes Bild',
  'Zoom in': 'Vergrößern',
  'Zoom out': 'Verkleinern',
  'Actual size (100%)': 'Originalgröße (100 %)',
  'Fit to screen': 'Einpassen',
  'Copy image': 'Bild kopieren',
  'Image copied': 'Bild kopiert',
  'The image could not be copied.': 'Das Bild konnte nicht kopiert werden.',
  'Show in folder': 'Im Ordner anzeigen',
  'Open in side panel': 'Im Seitenbereich öffnen',
  'Loading image…': 'Bild wird geladen…',
  'The image could not be loaded.': 'Das Bild konnte nicht geladen werden.',
  'View {name}': '{name} ansehen',
  'Show more': 'Mehr anzeigen',
  'Show less': 'Weniger anzeigen',
  'Edit message': 'Nachricht bearbeiten',
  'Edit your message': 'Deine Nachricht bearbeiten',
  Send: 'Senden',
  'Your edit was not sent. Try again.': 'Deine Änderung wurde nicht gesendet. Versuche es noch einmal.',
  'Your message actions': 'Aktionen für deine Nachricht',
  'Copy message': 'Nachricht kopieren',
  Copied: 'Kopiert',
  Cancel: 'Abbrechen',
  Download: 'Herunterladen',
  '{n} of {total}': '{n} von {total}',
  'This message can no longer be edited.': 'Diese Nachricht kann nicht mehr bearbeitet werden.',

  // Running jobs
  'Open the latest preview': 'Neueste Vorschau öffnen',
  'Hide output': 'Ausgabe ausblenden',
  'Show output': 'Ausgabe anzeigen',
  Stop: 'Stoppen',
  'Open with the system player': 'Im Player des Systems öffnen',
  'Video player': 'Videoplayer',
  'Expand video': 'Video vergrößern',
  'Loading the video': 'Video wird geladen',
  'Playback speed': 'Wiedergabetempo',
  'The video could not be played.': 'Das Video konnte nicht abgespielt werden.',
  'Rendering video': 'Video wird gerendert',
  'Rendered in {time}': 'Gerendert in {time}',
  'Running ffmpeg': 'ffmpeg läuft',
  'Finished in {time}': 'Fertig in {time}',
  'Installing packages': 'Pakete werden installiert',
  'Installed in {time}': 'Installiert in {time}',
  'Building the project': 'Projekt wird gebaut',
  'Built in {time}': 'Gebaut in {time}',
  'Running tests': 'Tests laufen',
  'Downloading files': 'Dateien werden heruntergeladen',
  'Using the browser': 'Browser wird verwendet',
  'Starting the app': 'App wird gestartet',
  'Running a command': 'Befehl wird ausgeführt',
  'Your images': 'Deine Bilder',
  '{n} selected': '{n} ausgewählt',
  'Use in article': 'In Artikel nutzen',
  'Create PDF': 'PDF erstellen',
  'Create deck': 'Präsentation erstellen',
  'Download (zip)': 'Als ZIP laden',
  Clear: 'Abwählen',
  'Also include': 'Außerdem hinzufügen',
  'Select image {n}': 'Bild {n} auswählen',
  'Use images {list} in an article.': 'Verwende die Bilder {list} in einem Artikel.',
  'Make a PDF with images {list}.': 'Erstelle ein PDF mit den Bildern {list}.',
  'Make a presentation with images {list}.': 'Erstelle eine Präsentation mit den Bildern {list}.',
  'Put images {list} in a zip file.': 'Packe die Bilder {list} in eine ZIP-Datei.',
  'Also include these files: {files}': 'Nimm auch diese Dateien dazu: {files}',
  'New skill': 'Neuer Skill',
  Name: 'Name',
  'When to use it': 'Wann er zum Einsatz kommt',
  Instructions: 'Anweisungen',
  'Save skill': 'Skill speichern',
  'Saving…': 'Wird gespeichert…',
  Saved: 'Gespeichert',
  Edit: 'Bearbeiten',
  'Done editing': 'Fertig',
  'Skill saved. It is ready in new chats.': 'Skill gespeichert. Er steht in neuen Chats bereit.',
  'The skill was not saved.': 'Der Skill wurde nicht gespeichert.',
  From: 'Quelle:',
  'Check before saving': 'Vor dem Speichern prüfen',
  'The safety check found nothing risky.': 'Die Sicherheitsprüfung hat nichts Riskantes gefunden.',
  'Parallel agents': 'Parallele Agenten',
  'Let the agent run independent parts of a job at the same time. Each helper may only change the files named in its brief.':
    'Der Agent darf unabhängige Teile einer Aufgabe gleichzeitig erledigen. Jeder Helfer darf nur die Dateien ändern, die in seinem Auftrag stehen.',
  'Team of agents': 'Agenten-Team',
  Team: 'Team',
  'Team of agents is on. It starts with your next message.': 'Das Agenten-Team ist eingeschaltet. Es startet mit Ihrer nächsten Nachricht.',
  'Team of agents is off.': 'Das Agenten-Team ist ausgeschaltet.',
  'Team of agents: helpers research, build and check bigger jobs together. Big jobs use more credits.':
    'Agenten-Team: Bei größeren Aufgaben recherchieren, bauen und prüfen mehrere Helfer gemeinsam. Große Aufgaben verbrauchen mehr Credits.',
  'Switch on': 'Einschalten',
  'Not now': 'Nicht jetzt',
  'Split bigger jobs between helpers: researchers, a builder, an independent checker and a finisher. Quick questions are still answered directly.':
    'Größere Aufgaben werden auf Helfer verteilt: für Recherche, Umsetzung, unabhängige Prüfung und Feinschliff. Kurze Fragen werden weiterhin direkt beantwortet.',
  'Remember me across chats': 'In allen Chats an mich erinnern',
  'Use your name, brand and preferences from earlier chats. Only facts you stated yourself are kept, never anything sensitive.':
    'Nutzt Ihren Namen, Ihre Marke und Ihre Vorlieben aus früheren Chats. Gespeichert wird nur, was Sie selbst gesagt haben, und nie etwas Sensibles.',
  '{running} of {n} agents working': '{running} von {n} Agenten arbeiten',
  '{n} agents': '{n} Agenten',
  'Distinct brand books': 'Unverwechselbare Markenhandbücher',
  'Before a brand book is delivered, compare its pages with your last 20 brand books and rebuild it when it looks like an earlier one. Only layout fingerprints are kept, never the content.':
    'Jedes neue Markenhandbuch wird vor der Übergabe mit Ihren letzten 20 verglichen und neu gestaltet, wenn es einem davon ähnelt. Gespeichert werden nur Fingerabdrücke des Layouts, nie der Inhalt.',
  'Agent Vantle picks the best model for each part of your task. You only pay for what it uses.':
    'Agent Vantle wählt für jeden Teil deiner Aufgabe das beste Modell. Du zahlst nur, was es verbraucht.',

  // Tools for a task, studying apps and websites, design styles, notifications, context
  'Video tools': 'Video-Tools',
  'Video tools are needed': 'Video-Tools werden benötigt',
  'For editing real footage: measured cuts, captions, voice polish and checks of the export.':
    'Für die Arbeit mit echtem Filmmaterial: exakte Schnitte, Untertitel, klarere Stimmen und Prüfung des Exports.',
  'About 300 MB, plus about 2 GB of speech models on first use.': 'Etwa 300 MB, bei der ersten Nutzung dazu etwa 2 GB für Sprachmodelle.',
  Install: 'Installieren',
  'Installing...': 'Wird installiert...',
  Ready: 'Bereit',
  Retry: 'Erneut versuchen',
  'Starting...': 'Wird gestartet...',
  'Install failed.': 'Installation fehlgeschlagen.',
  'Installing video tools...': 'Video-Tools werden installiert...',
  'Allow all': 'Alles erlauben',
  'Bigger job? Work as a team.': 'Größere Aufgabe? Arbeiten Sie im Team.',
  'Researchers gather the facts, a builder makes it, and an independent checker catches mistakes before you see them.':
    'Einige Helfer recherchieren, einer setzt um, und ein unabhängiger Prüfer findet Fehler, bevor Sie das Ergebnis sehen.',
  'Everything in this chat runs without asking. Risky commands, deleting, sending, publishing and paid steps above your limit still ask once.':
    'In diesem Chat läuft alles ohne Rückfrage. Riskante Befehle, Löschen, Senden, Veröffentlichen und bezahlte Schritte über Ihrem Limit fragen weiterhin einmal nach.',
  'Accept all in this chat?': 'In diesem Chat alles akzeptieren?',
  'Reverse engineer an app': 'Reverse Engineering einer App',
  'Point Agent Vantle at an installed app. It studies how the app works and builds your own original version.':
    'Zeige Agent Vantle eine installierte App. Es untersucht, wie sie funktioniert, und baut dir eine eigenständige Version.',
  'Choose the folder where the app is installed.': 'Wähle den Ordner, in dem die App installiert ist.',
  'The agent maps how it works: its technology, screens and features, with evidence.':
    'Der Agent erfasst, wie sie funktioniert: Technik, Ansichten und Funktionen, mit Belegen.',
  'It writes a feature spec in its own words.': 'Die Funktionen werden in eigenen Worten beschrieben.',
  'It builds an original version of the features you want in a new folder, then reports what it made.':
    'Er baut in einem neuen Ordner eine eigenständige Version mit den Funktionen, die du möchtest, und berichtet, was entstanden ist.',
  "Original work only: it never copies another company's code, design or branding. Use it for your own apps, or to learn how something works and build your own take.":
    'Nur Eigenständiges: Code, Design und Marken anderer Firmen werden nie kopiert. Nutze es für deine eigenen Apps oder um zu verstehen, wie etwas funktioniert, und es auf deine Art zu bauen.',
  'The analysis tools could not be prepared. Check your connection and try again.':
    'Die Analysetools konnten nicht vorbereitet werden. Prüfe deine Verbindung und versuche es noch einmal.',
  'Preparing the analysis tools...': 'Analysetools werden vorbereitet...',
  "Choose the app's folder": 'Ordner der App wählen',
  'Reverse engineer the app in "{folder}" with the reverse-engineer skill and build an original version. Features I want: ':
    'Untersuche die App in "{folder}" mit dem Skill reverse-engineer und baue eine eigenständige Version. Diese Funktionen möchte ich: ',
  New: 'Neu',
  'Reverse engineer a website': 'Reverse Engineering einer Website',
  'Agent Vantle studies how a public website is built, then creates your own original version.':
    'Agent Vantle untersucht, wie eine öffentliche Website aufgebaut ist, und erstellt dann eine eigenständige Version für Sie.',
  'What to reverse engineer': 'Was untersucht werden soll',
  'Installed app': 'Installierte App',
  Website: 'Website',
  'Website address': 'Website-Adresse',
  'What do you want from it?': 'Was möchten Sie davon haben?',
  Optional: 'Optional',
  'For example: the pricing page in my brand': 'Zum Beispiel: die Preisseite im Stil meiner Marke',
  'Enter a full website address, like https://example.com.': 'Geben Sie eine vollständige Website-Adresse ein, zum Beispiel https://example.com.',
  'Opens the site in a private browser window, separate from your usual browser.':
    'Öffnet die Website in einem privaten Browserfenster, getrennt von Ihrem gewohnten Browser.',
  'Maps its technology, pages, data calls and design system, with evidence.': 'Erfasst Technik, Seiten, Datenabrufe und Designsystem, mit Belegen.',
  'Builds your original version and tests every button and screen.': 'Baut Ihre eigenständige Version und testet jede Schaltfläche und jede Ansicht.',
  "Original work only: the site's code, text, images and branding are never copied. Logins, paywalls and private pages stay off limits.":
    'Nur Eigenständiges: Code, Texte, Bilder und Marke der Website werden nie kopiert. Logins, Bezahlschranken und private Seiten bleiben tabu.',
  'Analysing a website needs Google Chrome, Microsoft Edge or Brave on this computer.':
    'Um eine Website zu untersuchen, wird auf diesem Computer Google Chrome, Microsoft Edge oder Brave benötigt.',
  'Get Google Chrome': 'Google Chrome herunterladen',
  'Opening the website...': 'Website wird geöffnet...',
  'Start the analysis': 'Analyse starten',
  'Reverse engineer the website {url} with the reverse-engineer skill and build my own original version. A private {browser} window is open on it for the website tools at {endpoint}. What I want from it: ':
    'Untersuche die Website {url} mit dem Skill reverse-engineer und baue mir eine eigenständige Version. Sie ist für die Website-Tools unter {endpoint} in einem privaten {browser}-Fenster geöffnet. Das möchte ich davon haben: ',
  'Also allow control from a web browser': 'Auch Steuerung über einen Webbrowser erlauben',
  'From {site}, signed in to this account, in any browser: mouse, keyboard and the chats. Off: a web browser can only view.':
    'Über {site}, mit diesem Konto angemeldet, in jedem Browser: Maus, Tastatur und die Chats. Aus: Ein Webbrowser kann nur zusehen.',
  'Context used: {pct}%': 'Kontext genutzt: {pct}%',
  'Working memory': 'Arbeitsgedächtnis',
  'Context window': 'Kontextfenster',
  'Pick a design style': 'Designstil wählen',
  'Design styles': 'Designstile',
  'Pick a look. Agent Vantle builds your website, slides or page on its exact colours, type and spacing.':
    'Wählen Sie einen Look. Agent Vantle gestaltet Ihre Website, Folien oder Seite genau mit seinen Farben, Schriften und Abständen.',
  'Search styles': 'Stile suchen',
  Categories: 'Kategorien',
  All: 'Alle',
  Details: 'Details',
  Colours: 'Farben',
  Type: 'Typ',
  Shapes: 'Formen',
  Button: 'Schaltfläche',
  Card: 'Karte',
  Do: 'Beachten',
  Avoid: 'Vermeiden',
  'Build a one-page website in the {style} style for ': 'Erstelle eine einseitige Website im {style}-Stil für ',
  'Finished. Open it to see the result.': 'Abgeschlossen. Öffne den Chat, um das Ergebnis zu sehen.',
  'Needs your approval to continue.': 'Braucht deine Freigabe, um weiterzumachen.',
  'Stopped with a problem. Open it to see why.': 'Mit einem Problem angehalten. Öffne den Chat, um den Grund zu sehen.',
  Done: 'Fertig',
  'Needs you': 'Wartet auf dich',
  Problem: 'Problem',
  View: 'Ansehen',
  Notifications: 'Benachrichtigungen',
  'Use this style': 'Diesen Stil verwenden',
  'Style:': 'Stil:',
  'Remove the style': 'Stil entfernen',
  'Build a one-page website for {what} in the {style} style': 'Erstelle eine einseitige Website für {what} im {style}-Stil',
  Chat: 'Chat',
  'Talk with Agent Vantle': 'Mit Agent Vantle sprechen',
  'Voice mode: talk with Agent Vantle': 'Sprachmodus: mit Agent Vantle sprechen',
  'Retrieving your earlier conversation': 'Ihre frühere Unterhaltung wird abgerufen',
  'Organising earlier messages': 'Frühere Nachrichten werden geordnet',
  '{used} of {limit} tokens': '{used} von {limit} Tokens',
  'Remembered from earlier: {n}': 'Von vorher gemerkt: {n}',
  'New in this step: {n}': 'Neu in diesem Schritt: {n}',
  'Answer: {n}': 'Antwort: {n}',
  '{pct}% came from memory, which is fast and light on your balance.': 'Aus dem Gedächtnis: {pct}%. Das ist schnell und schont dein Guthaben.',
  'Past {n} tokens, the oldest messages are summarised automatically. Your request and recent work stay in full.':
    'Ab {n} Tokens werden die ältesten Nachrichten automatisch zusammengefasst. Deine Anfrage und die letzten Schritte bleiben vollständig erhalten.',
  'This sounds like a new topic': 'Das klingt nach einem neuen Thema',
  'A fresh chat answers faster and uses less of your balance. This chat stays here, unchanged.':
    'Ein neuer Chat antwortet schneller und verbraucht weniger Guthaben. Dieser Chat bleibt unverändert hier.',
  'Start a new chat': 'Neuen Chat starten',
  'Keep it in this chat': 'In diesem Chat bleiben',
  'New chat in this folder': 'Neuer Chat in diesem Ordner',
  'Step {n} of {total}': 'Schritt {n} von {total}',
  'Open the plan': 'Plan öffnen',
  'Agent Vantle is still starting. Try again in a few seconds.': 'Agent Vantle startet noch. Versuche es in ein paar Sekunden noch einmal.',
  'Agent Vantle is restarting its assistant. Try again in a few seconds.':
    'Agent Vantle startet seinen Assistenten neu. Versuche es in ein paar Sekunden noch einmal.',
  'That item no longer exists.': 'Das gibt es nicht mehr.',
  'An attached file could not be read. Remove it and send your message again.':
    'Eine angehängte Datei konnte nicht gelesen werden. Entferne sie und sende deine Nachricht noch einmal.',
  'Your message could not be sent. Nothing was lost: send it again in a moment, and restart Agent Vantle if it keeps happening.':
    'Deine Nachricht konnte nicht gesendet werden. Nichts ist verloren: Sende sie gleich noch einmal, und starte Agent Vantle neu, wenn es wieder passiert.',
  'Agent Vantle could not finish that. Try again in a moment, and restart Agent Vantle if it keeps happening.':
    'Agent Vantle konnte das nicht abschließen. Versuche es gleich noch einmal, und starte Agent Vantle neu, wenn es wieder passiert.',
  'This step could not finish. Send your message again to carry on.':
    'Dieser Schritt konnte nicht abgeschlossen werden. Sende deine Nachricht noch einmal, um weiterzumachen.',

  // Additions. "On", "Removed" and the sentence around them stay English, as "Off" does, which stands there too.
  ', ': ', ',
  '{n} chats could not be deleted from this computer.': 'Chats, die nicht von diesem Computer gelöscht werden konnten: {n}.',
  'These can’t be restored, as no copy of them was kept:': 'Diese lassen sich nicht wiederherstellen, weil keine Kopie von ihnen aufbewahrt wurde:',
  'These were changed later. The newer version is kept beside them:': 'Diese wurden später geändert. Die neuere Fassung liegt daneben:',
  'Some changes were not recorded, such as those outside this folder. They stay.':
    'Einige Änderungen wurden nicht aufgezeichnet, etwa solche außerhalb dieses Ordners. Sie bleiben.',
  'The disk is full, so not every file could be put back. Free some space, then undo again.':
    'Der Datenträger ist voll, deshalb konnten nicht alle Dateien zurückgesetzt werden. Gib Platz frei und mach es dann noch einmal rückgängig.',
  'Some files could not be restored and stay as they are.': 'Einige Dateien konnten nicht wiederhergestellt werden und bleiben, wie sie sind.',
  'The attachments of that message could not be sent again. Attach them once more.':
    'Die Anhänge dieser Nachricht konnten nicht noch einmal gesendet werden. Hänge sie erneut an.',
  'This is too much text for one message. Save it as a file and attach it.':
    'Das ist zu viel Text für eine Nachricht. Speichere ihn als Datei und hänge sie an.',
  'Your message sends when the engine is back.': 'Deine Nachricht wird gesendet, sobald die Engine wieder läuft.',
  'Could not reach Agent Vantle.': 'Agent Vantle ist nicht erreichbar.',
  'Could not reach Agent Vantle. Trying again…': 'Agent Vantle ist nicht erreichbar. Neuer Versuch…',
  'Could not reach Agent Vantle. Check your connection, then send your message again.':
    'Agent Vantle ist nicht erreichbar. Prüfe deine Verbindung und sende deine Nachricht dann noch einmal.',
  'Taken back: {text}': 'Zurückgenommen: {text}',
  'Bring back': 'Zurückholen',
  'Undo the files': 'Dateien zurücksetzen',
  'Keep the files': 'Dateien behalten',
  'Send the edited message?': 'Geänderte Nachricht senden?',
  'Answer this message again?': 'Diese Nachricht neu beantworten?',
  'Bring the earlier turns back?': 'Frühere Schritte zurückholen?',
  'Everything after this message leaves the conversation.': 'Alles nach dieser Nachricht verlässt die Unterhaltung.',
  'The answer so far leaves the conversation.': 'Die bisherige Antwort verlässt die Unterhaltung.',
  'They take the place of what came after.': 'Sie treten an die Stelle dessen, was danach kam.',
  'You can bring it back later.': 'Du kannst das später rückgängig machen.',
  'Unless you keep them, these files change too:': 'Wenn du sie nicht behältst, ändern sich auch diese Dateien:',
  'The earlier answer was taken back.': 'Die frühere Antwort wurde zurückgenommen.',
  'Nothing was changed.': 'Es wurde nichts geändert.',
  'Waits for you: run it now, or send a message first.': 'Wartet auf dich: Starte sie jetzt oder sende zuerst eine Nachricht.',
  'Waits until you have answered the request above.': 'Wartet, bis du die Anfrage oben beantwortet hast.',
  'This computer has no voice to read with.': 'Dieser Computer hat keine Stimme zum Vorlesen.',
  'There is no space left on the disk. Free some, then try again.': 'Auf dem Datenträger ist kein Platz mehr. Gib etwas frei und versuche es dann noch einmal.',
  'This computer does not allow that here. Choose another folder, or change its permissions.':
    'Dieser Computer lässt das hier nicht zu. Wähle einen anderen Ordner oder ändere seine Berechtigungen.',
  '{n} blank lines': '{n} Leerzeilen',
  '{n} more lines': '{n} weitere Zeilen',
  '1 more line': '1 weitere Zeile',
  'Archive file': 'Archiv',
  'Inspired by {site}': 'Inspiriert von {site}',
  'A page in the {style} style': 'Eine Seite im {style}-Stil',
  'A developer copy (version {v}) is connected and never updates itself. In Chrome, open chrome://extensions, remove Agent Vantle, then install it from the Chrome Web Store.':
    'Eine Entwicklerkopie (Version {v}) ist verbunden. Sie aktualisiert sich nie selbst. Öffne in Chrome chrome://extensions, entferne Agent Vantle und installiere es dann aus dem Chrome Web Store.',
  'Version {v} is connected; {latest} is out. Chrome updates it within a few hours. To update now, open chrome://extensions, turn on Developer mode and press Update.':
    'Version {v} ist verbunden, {latest} ist erschienen. Chrome aktualisiert die Erweiterung innerhalb weniger Stunden. Um sofort zu aktualisieren, öffne chrome://extensions, schalte den Entwicklermodus ein und klicke auf Aktualisieren.',
  'Another connection has this name.': 'Eine andere Verbindung heißt schon so.',
  'Install the skill {name}?': 'Skill {name} installieren?',
  'Replace the skill {name}?': 'Skill {name} ersetzen?',
  Replace: 'Ersetzen',
  'The installed skill of this name gives way to it.': 'Der neue Skill ersetzt den installierten mit diesem Namen.',
  'A skill can have the agent run commands. Install only what you trust.':
    'Ein Skill kann den Agenten Befehle ausführen lassen. Installiere nur, was du für vertrauenswürdig hältst.',
  'Attach it to the message instead': 'Lieber an die Nachricht anhängen',
  'Drop a skill to install it': 'Skill zum Installieren hier ablegen',
  'You are asked before anything is installed.': 'Vor dem Installieren wirst du gefragt.',
  'Setting up on this computer': 'Wird auf diesem Computer eingerichtet',
  'Ready after the next start': 'Nach dem nächsten Start bereit',
  'Can’t be used on this computer': 'Auf diesem Computer nicht nutzbar',
  'A skill of your own has this name here, and stays as it is': 'Ein eigener Skill heißt hier schon so und bleibt, wie er ist',
  'Has to be added on this computer, under Connectors': 'Muss auf diesem Computer unter Connectors hinzugefügt werden',
  'Not signed in on this computer': 'Auf diesem Computer nicht angemeldet',
  'Up to date.': 'Auf dem neuesten Stand.',
  'Saving to your account.': 'Wird in deinem Konto gespeichert.',
  'Some tools were changed in two places. Choose what counts.': 'Einige Tools wurden an zwei Orten geändert. Wähle, was gelten soll.',
  'Your account could not be reached. Agent Vantle keeps trying.': 'Dein Konto ist nicht erreichbar. Agent Vantle versucht es weiter.',
  'Something on this computer has to be settled first.': 'Auf diesem Computer muss erst noch etwas geklärt werden.',
  'Use what is here': 'Stand von hier verwenden',
  'Use what is in the account': 'Stand im Konto verwenden',
  'This skill came from your account and was changed on this computer. Your other account tools wait until you keep it as your own.':
    'Dieser Skill kam aus deinem Konto und wurde auf diesem Computer geändert. Die anderen Tools deines Kontos warten, bis du ihn als eigenen behältst.',
  'This connection came from your account and was changed on this computer. Your other account tools wait until it is removed here.':
    'Diese Verbindung kam aus deinem Konto und wurde auf diesem Computer geändert. Die anderen Tools deines Kontos warten, bis sie hier entfernt ist.',
  'Keep as my own': 'Als eigenen behalten',
  'Add to your account': 'Zu deinem Konto hinzufügen',
  'Choose a skill or an app': 'Skill oder App wählen',
  'Account sync': 'Kontoabgleich',
  'These skills and apps follow you to every computer where you are signed in.':
    'Diese Skills und Apps hast du auf jedem Computer, auf dem du angemeldet bist.',

  // Approvals
  Allow: 'Erlauben',
  'Allow once': 'Einmal erlauben',
  'Always allow': 'Immer erlauben',
  Deny: 'Ablehnen',
  'Needs your approval': 'Braucht deine Freigabe',
  'Read only': 'Nur lesen',
  Default: 'Standard',
  'Full access': 'Voller Zugriff',
  'Accept all': 'Alles akzeptieren',
  'Turn off Accept all': 'Alles akzeptieren ausschalten',
};

/**
 * Has to be the default export, because both places that gather the catalogs import just that. The
 * file's name is the language id: "./languages/de.ts" loses its folder and its ending and becomes
 * "de", so renaming the file renames the language. The page loads this module when German is
 * chosen or is the system's language at the start, while the collection for the tests loads it at
 * once with the others.
 */
export default de;
