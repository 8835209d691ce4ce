// What audit.rpt and audit.htm ask about the data of the site audit.
content = 'audit.htm';

function has(table) {
    dataProcessor.RefID = table;
    return dataProcessor.TableExists;
}

function firstTable() {
    return Array.from(arguments).find(has) || '';
}

// Whether the report has one of these shapes, and its data: with a message it has none.
function shows() {
    return !option('message') && Array.from(arguments).includes(shape);
}

function look(isTotal) {
    return isTotal ? 'totals' : '';
}

// A text in the reader's language. One with figures comes with its sentence, and these follow.
function say(text, sentence) {
    var figures = Array.from(arguments).slice(2);
    return sentence ? _(sentence).replace(/%[ds]/g, () => figures.shift()) : _(text);
}

function setting(value, isOurs) {
    return isOurs ? say(value, ...Array.from(arguments).slice(2)) : value;
}

// The table with the settings of the scan, if it has rows.
var settingsTable = '';
eachRow(shape == 'settings' ? 'overview' : 'option', () => settingsTable = shape == 'settings' ? 'overview' : 'option');

// For a sheet, where a line would run on for ever.
function wrapped(lines) {
    return lines.map(line => line.replace(/(.{80,}?) /g, '$1\n')).join('\n');
}

function settingsLines() {
    var lines = [];
    eachRow('settings', cell => lines.push(cell('Option') + (cell('Value') ? ': ' + cell('Value') : '')));
    return wrapped(lines);
}

function note() {
    var text = _(option('report::note'));
    return text.charAt(0).toUpperCase() + text.slice(1);
}

function tips() {
    var all = [];
    eachRow('tips', cell => all.push(_(cell('tip'))));
    return all;
}

// What was checked, in large figures.
function tiles() {
    var html = '', count = 0;
    eachRow('checked', function(cell) {
        html += (count++ % 3 ? '<td>' : '</tr><tr><td class="first">') + '<b>' + esc(cell('Count')) + '</b><br>' + esc(cell('Checked')) + '</td>';
    });
    return '<table class="summary"><tr>' + html.replace('</tr><tr>', '') + '</tr></table>';
}
