// What the app says about itself: one section for each card. Names in quotes are what stands on the screen, word for word,
// so a button that is renamed is renamed here too.

export const APP_HELP = `Kinhaven help — where things are, and how they are done
Kinhaven keeps your family's moments, plans and papers together on your own devices. Each section below answers
where something is and how to do it.

NAVIGATION (DESKTOP)
- What: The list at the left is the main menu. Kinhaven opens on "Timeline".
- Order: "Search", "Timeline", "Health", "Today", "Calendar", "Gallery", "Lists", "Recipes", "Wishlist", "Letters & Cards", "Inbox", "Newsletter", "Use mobile app", "Family & contacts" and "Settings".
- Folders: Your own folders follow under "Folders". The + beside it makes a new one. Once there are more than five, you can type into "Find a folder".
- Children: Click a child at the end of the menu to change the name, the birthday or the picture.
- Sync: The line at the bottom, such as "synced", tells whether this computer is in step with your other devices. Click it to see more.

SEARCH
- What: One box for everything your family has saved, and for questions about Kinhaven itself.
- Where: "Search" is the first line of the menu.
- Typing: A name, a thing, a medicine, a place, or a question such as "how do I share a folder". Each word has to be found, so fewer words find more.
- Results: They come while you type, in groups. Click one to go there. If a group is too long, add a word.
- Private: The search happens on this computer. It needs no internet, and nobody learns what you look for.

TIMELINE
- What: All your family's moments, with what was added last at the top. The names above them show one child's alone.
- Capturing: Press "+ Capture a moment", choose the child, add a photo or video and a few words, then press "Save to the archive".
- Newsletter: A photo with a caption goes into the next newsletter. Press "📬 In newsletter" to leave it out. Without a caption, the photo offers "+ caption for newsletter".
- Photos: They show whole. "🎨 photo" crops or brightens one and keeps the original. "📁 Save to…" files it in a folder, where a click opens it in full size.
- Videos: They play where they are. Added on the invited parent's computer, or on one that only keeps the archive, they stay there.
- Changing: "edit" changes the words. "delete" removes the moment for the whole family, and this computer has no undo. How to get a deleted photo back stands under "Help, FAQ & privacy" in "Settings". On a computer that only keeps the archive, changed words stay there, and the phones keep what came from them.

HEALTH
- What: A health record for each child and for you two: doses, illnesses, vaccinations, appointments, growth and allergies.
- Logging a dose: Press "💊 Quick-log a dose", choose who it is for, write the medicine and how much, then press "Log dose — now".
- Correcting a dose: Press "edit" beside it in "Timeline" and write the medicine and how much was given. Health then says the same.
- Noting a sick day: Press "➕ Add a health record", choose "🤒 Illness", write what happened, then press "Save record".
- Last dose: "Recent doses" tells when each medicine was last given, and warns while that is less than four hours ago.
- History: Everything stands under "Records". The names at the top show one person's alone.
- Advice: None. Kinhaven writes down what you tell it and reads it back. Follow the packet, or ask your doctor or pharmacist.

TODAY
- What: What is happening now: today's dates, emails that need you, and the last doses.
- Where: "Today" in the menu.
- Folders: The strip "Your folders" opens each folder and tells how much is in it.

CALENDAR
- What: The family's dates by "Month", "Week", "Day" or as an "Agenda". The names above show one person's alone.
- Finding: ‹ and › move through time, "Today" comes back, and "🔍 Search events…" finds a date by its name.
- Adding: Press "+ Add event", or click a free hour in "Day". "Repeats" makes it come back every week, month or year.
- Changing: Click an event to change or delete it. In "Day" you can also drag it to another time, unless it repeats.
- Sharing: "👪 Shared" events reach your co-parent and your phones. "🔒 Private to me" events stay on this computer.
- From emails: Forward a school email to your family's address. Its dates wait in "Inbox" until you press "Add to calendar".
- From another calendar: To import the school's calendar, or one from Google, Apple or Outlook, email its file (.ics) to that address and open the email on your phone. "Reclaim your data" in "Settings" tells how.

GALLERY
- What: Your children's drawings and artwork. The names above show one child's alone.
- Adding: Press "+ Add drawings", or drag pictures from a folder of this computer into the view.
- From the timeline: Choose "Drawing" when you capture a moment, or press "📁 Save to…" on any photo and pick "🖼️ Gallery".
- Moving or deleting: Click a picture. "📁 Save to…" files it elsewhere, "Delete" removes it.

LISTS (TO-DO, SHOPPING, RECIPES, NOTES)
- What: "Lists" holds "✅ To-Do", "🛒 Shopping" and "🗒 Notes". The ＋ beside them makes a list of your own, which stays on this computer. "Recipes" and "Wishlist" have their own lines in the menu.
- To-dos: Write one, choose a colour from red (important) to white (not urgent) and press "Add". One with a due date also stands in the calendar until it is done. The latest 50 that are done are kept.
- Shopping: Tick what is in the basket. "Clear" takes the ticked things off the list.
- Recipes: Type a name and press "Add". Then click the recipe to write down how it is made and to add a photo. "📤 Share" sends or prints one.
- Notes: A quick place for a thought. 📅 puts a note into the calendar.
- Private: Press "👪 Shared" on a shopping list, a recipe folder or a wishlist to keep it on this computer alone. On a note it is the 👪. A shopping list or note then leaves the other devices. Of a recipe folder or wishlist your co-parent keeps what was shared before.
- On your phone: What you change here shows there, and the other way round. On a computer that only keeps the archive it stays there.

LETTERS & CARDS
- What: A place for the letters and cards your children are given, or that you write for later.
- Adding: Press "✉ Add letter" or "🎴 Add card". Give it a photo, who it is from, which child it is for, a title and the words.
- Folders: "📁 New folder" makes one where you are, also inside another folder.
- On each: "View", "Edit", "📁 Move" and "Delete". "👪 Shared" or "🔒 Private" tells who sees it, and a press changes it. What your co-parent had before stays with them.

INBOX & EMAIL FORWARDING
- What: Your family has its own email address. Forward a school note or a ticket to it, and it lands here with its dates found.
- Your address: Open "Inbox", press "Email settings" and then "Copy".
- Forwarding: In your usual mail app press Forward, paste the address and send. Kinhaven never reads your own mailbox, only what is sent to this address.
- Who may write: The people under "Trusted senders" in "Email settings". Add yourself and the school there. Kinhaven adds contacts who "can reply by email" and whoever gets a newsletter. On a computer that only keeps the archive, choose on your phone.
- New mail: It comes by itself every hour of the day while Kinhaven is open. "Check mail" fetches it now.
- Reading: "👁 View" opens an email with its attachments. "✨ Suggest" sums it up and proposes a folder.
- Filing: Nothing is filed and no date is added until you press the button. "Done" puts an email under "Filed & done".
- After pairing again: The address belongs to the family. If this computer joins another one, look the address up anew.

NEWSLETTER
- What: A month of your captioned photos, laid out for the grandparents and everybody else who should get it.
- Making one: Open "Newsletter", choose the month and a child or the whole family, and press "Generate".
- Changing: Click the title or any caption and write. The 🗑 on a photo or below its caption takes it out, "🖼 Add from my moments" puts one in.
- What goes in: Photos with a caption that have not been in a newsletter before.
- Sending: Press "📤 Publish", tap who it goes to, then "Publish now" or "Schedule for later". This computer may be off by then. "PDF" saves it as a file. A computer that only keeps the archive can't send one.
- For your family: They read it as an ordinary email and can't change anything. Their replies come to "Inbox".

FOLDERS & CUSTOM FOLDERS
- What: A folder holds the moments, photos, documents and emails of one thing: a holiday, a school, first words.
- Where: Under "Folders" in the menu, and on "Today".
- To make a new folder: Press the + beside "Folders", name it and press "Create folder". Made by the parent who set the family up, it is private until it is shared. Made by the other parent, both see it from the start.
- To share a folder with your co-parent: Open it, press "🔒 Just you" below its name, choose "👪 Both parents" and press "Save". All folders stand in "Settings" under "🔒 Folder sharing", each with its "Who can see".
- Who decides: The parent who set the family up. On the other parent's computer, or on one that only keeps the archive, "Who can see" tells where it is changed.
- Filing: Press "📁 Save to…" on a photo. Emails are filed only when you say so.

FAMILY & CONTACTS
- What: Your children, and the people who matter to them: grandparents, friends, teachers, coaches.
- Where: "Family & contacts" in the menu.
- Adding: "＋ Add a child", or "+ Add / edit people" for everybody else.
- Changing: Click a child or a person. A birthday given here shows in the calendar every year.
- Newsletter: The 📰 on a person's card puts them on the family newsletter or takes them off.

SETTINGS
- What: Names, contacts, who sees what, the newsletter, public holidays, notifications, backups, updates and help.
- Inviting the other parent: Under "👪 Co-parent" press "Invite co-parent", write their email address and press "Create secure invite". They get a link by email. Give them the access code yourself, by text or in person.
- Ending their access: Press "Remove access…" there. After a lost phone or laptop, "Change access code…" locks out every device but this one. What was on it stays readable there.
- Adding a phone: Under "📱 Phone & sync" press "Use mobile app" and scan the code with the phone.
- Notifications: Under "🔔 Notifications" you turn banners off, all or some, and set "Quiet hours".
- Backing up: Under "💾 Back up my data" press "Back up now ›" and choose a drive.
- Bringing photos home: Under "📦 Reclaim your data" press "Open ›". It can import photos and videos from Google Photos, iCloud, Snapchat, Facebook, Instagram or a folder, and can restore a backup.
- Syncing now: Click the line at the bottom of the menu and press "Sync now". "Unpair" there disconnects this computer.
- Leaving: The last card deletes the family's account, or tells who can. What is on this computer stays.
- Keep it private: Whoever has a pairing code or an access code can join your family. Never post or forward one.

PHONE AND MOBILE COMPANION (PWA AND NATIVE APP)
- What: Kinhaven on your phone catches moments where they happen. This computer keeps the full archive.
- Adding a phone: Press "Use mobile app" in the menu, install the app and scan the code with it. On a computer that only keeps the archive, phones are added from the phone that runs the family.
- What syncs: Moments, photos and videos, the calendar, lists, health and letters. Words arrive within moments while both are online, photos and videos a little later.
- A stuck phone: Check that it is online, close the app and open it again. Only if that doesn't help, clear the app and scan a new code. What it had not sent yet is lost then.
- On the phone: It has its own timeline, calendar, lists, inbox and folders.

PRIVACY MODEL (GENERAL)
- Where it is: Everything is kept on this computer. What your other devices need travels encrypted, and only your family has the key.
- No cloud AI: Small programs on this computer read emails and photos for you. The one exception is dictation on an iPhone, which is Apple's.
- Your say: Nothing is filed, added to the calendar or sent before you press the button.
- Private things: What you write or add with a 🔒 never reaches your co-parent, who keeps what was shared before; the family's mail reaches you both. Private health records can show on your own phone, private lists, notes, letters and dates stay on this computer.
`;
