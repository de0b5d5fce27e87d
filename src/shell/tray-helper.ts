// The tray icon on macOS and Windows: a small script of the system's own draws it and tells by lines what a person does.

import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Tray, TrayOptions } from './index';
import { powerShell } from './run';

/** Answers what sends the helper a line. */
export type StartHelper = (
  command: [program: string, args: string[]],
  env: Record<string, string>,
  heard: (line: string) => void,
) => (line: string) => void;

/** Settles once the icon stands; `onSessionEnding` hears that Windows ends the log-on. */
export function createTrayHelper(
  { icon, tooltip, menu, onDoubleClick }: TrayOptions,
  platform: NodeJS.Platform,
  onSessionEnding: () => void,
  start: StartHelper = startHelper,
): Promise<Tray> {
  const labels = menu.map((entry) => (entry === 'separator' ? '' : entry.label));
  const env = {
    KINHAVEN_ICON: icon,
    KINHAVEN_TOOLTIP: tooltip,
    KINHAVEN_MENU: labels.join('\n'),
  };
  return new Promise((resolve, reject) => {
    const send = start(
      platform === 'darwin'
        ? ['osascript', ['-l', 'JavaScript', '-e', macScript]]
        : powerShell(windowsScript),
      env,
      (line) => {
        const entry = /^\d+$/.test(line) ? menu[Number(line)] : undefined;
        if (line === 'ready') resolve({ balloon: (title, body) => send(JSON.stringify({ title, body })) });
        else if (line === 'open') onDoubleClick();
        else if (line === 'ending') onSessionEnding();
        else if (line === 'gone') reject(new Error('The tray icon could not be shown.'));
        else if (entry && entry !== 'separator') entry.run();
      },
    );
  });
}

const startHelper: StartHelper = ([program, args], env, heard) => {
  const child = spawn(program, args, {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
    env: { ...process.env, ...env },
  });
  createInterface(child.stdout).on('line', heard);
  child.stdin.on('error', () => undefined);
  for (const event of ['error', 'exit']) child.on(event, () => heard('gone'));
  return (line) => void child.stdin.write(`${line}\n`);
};

/** Both scripts end, and take the icon with them, when their input does: with this process at the latest. */
const windowsScript = `
  Add-Type -AssemblyName System.Windows.Forms, System.Drawing
  $out = [Console]::Out
  $icon = New-Object System.Windows.Forms.NotifyIcon -Property @{ Text = $env:KINHAVEN_TOOLTIP }
  if (Test-Path -LiteralPath $env:KINHAVEN_ICON) { $icon.Icon = New-Object System.Drawing.Icon($env:KINHAVEN_ICON, [System.Windows.Forms.SystemInformation]::SmallIconSize) }
  else { $icon.Icon = (New-Object System.Drawing.Bitmap(16, 16)).GetHicon() | ForEach-Object { [System.Drawing.Icon]::FromHandle($_) } }
  $menu = New-Object System.Windows.Forms.ContextMenuStrip
  $number = 0
  foreach ($label in $env:KINHAVEN_MENU -split [char]10) {
    if ($label) {
      $entry = $menu.Items.Add($label.Replace('&', '&&'))
      $entry.Tag = $number
      $entry.add_Click({ $out.WriteLine($this.Tag) })
    } else { [void]$menu.Items.Add((New-Object System.Windows.Forms.ToolStripSeparator)) }
    $number++
  }
  $icon.ContextMenuStrip = $menu
  $icon.add_DoubleClick({ $out.WriteLine('open') })
  [Microsoft.Win32.SystemEvents]::add_SessionEnding({ $out.WriteLine('ending') })
  $icon.Visible = $true
  $in = New-Object System.IO.StreamReader([Console]::OpenStandardInput(), [System.Text.Encoding]::UTF8)
  $script:line = $in.ReadLineAsync()
  $timer = New-Object System.Windows.Forms.Timer -Property @{ Interval = 200 }
  $timer.add_Tick({
    if (-not $script:line.IsCompleted) { return }
    if ($null -eq $script:line.Result) { $icon.Visible = $false; [System.Windows.Forms.Application]::Exit(); return }
    $balloon = $script:line.Result | ConvertFrom-Json
    $icon.ShowBalloonTip(10000, $balloon.title, $balloon.body, 'Info')
    $script:line = $in.ReadLineAsync()
  })
  $timer.Start()
  $out.WriteLine('ready')
  [System.Windows.Forms.Application]::Run()
`;

const macScript = `
  ObjC.import('Cocoa');
  const value = (name) => ObjC.unwrap($.NSProcessInfo.processInfo.environment.objectForKey(name));
  const say = (line) => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(line + '\\n').dataUsingEncoding($.NSUTF8StringEncoding));
  ObjC.registerSubclass({
    name: 'KinhavenTray',
    methods: {
      'press:': { types: ['void', ['id']], implementation: (entry) => say(String(entry.tag)) },
      'ended:': { types: ['void', ['id']], implementation: () => $.NSApplication.sharedApplication.terminate(null) },
    },
  });
  const target = $.KinhavenTray.alloc.init;
  const app = $.NSApplication.sharedApplication;
  app.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
  const item = $.NSStatusBar.systemStatusBar.statusItemWithLength($.NSVariableStatusItemLength);
  const image = $.NSImage.alloc.initWithContentsOfFile(value('KINHAVEN_ICON'));
  if (!image.isNil()) {
    const twice = $.NSImageRep.imageRepWithContentsOfFile(value('KINHAVEN_ICON').replace('.png', '@2x.png'));
    if (!twice.isNil()) { twice.setSize(image.size); image.addRepresentation(twice); }
    image.setTemplate(true);
    item.button.setImage(image);
  }
  item.button.setToolTip(value('KINHAVEN_TOOLTIP'));
  const menu = $.NSMenu.alloc.init;
  value('KINHAVEN_MENU').split('\\n').forEach((label, number) => {
    if (!label) return menu.addItem($.NSMenuItem.separatorItem);
    const entry = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(label, 'press:', '');
    entry.setTarget(target);
    entry.setTag(number);
    menu.addItem(entry);
  });
  item.setMenu(menu);
  const input = $.NSFileHandle.fileHandleWithStandardInput;
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(target, 'ended:', $.NSFileHandleReadToEndOfFileCompletionNotification, input);
  input.readToEndOfFileInBackgroundAndNotify;
  say('ready');
  app.run;
`;
