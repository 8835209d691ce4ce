// What default.htm has between its head and its footer.
var content = 'report.htm';

// What the templates show besides tables and charts. It becomes HTML, so every text goes through esc().
function esc(text) {
    return String(text).replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
}

function figure(value) {
    return /^\d+$/.test(value) ? format('%.{#,##0}', value) : _(value);
}

// Calls for each row of a table with a function that gives the row's cells.
function eachRow(table, visit) {
    dataProcessor.RefID = table;
    if (!dataProcessor.TableExists)
        return;
    dataProcessor.TableVar = 'currentTable';
    dataProcessor.CreateTable(table);
    for (var more = currentTable.First; more; more = currentTable.Next)
        visit(function(column) { currentTable.ObjName = column; return currentTable.ObjValue; });
}

function hasChart(id) {
    var found = 0;
    eachRow('report_images', function(cell) { found = found || cell('name') == 'chart_' + id; });
    return found ? 1 : 0;
}

// The tool's tree: "tree", unless the mail options name another, or the summary belongs to one.
function treeTable() {
    var name = 'tree';
    eachRow('summary', function(cell) { name = cell('id') || name; });
    eachRow('mail_options', function(cell) { name = cell('data') || name; });
    return name;
}

// Whom the report is for, when it was made, and what else its tool says, two in a line.
function facts() {
    var all = [], url = option('site::url');
    function add(name, html) {
        if (name || html)
            all.push(html ? '<td class="name">' + esc(_(name)) + '</td><td class="value">' + html + '</td>'
                          : '<td class="value" colspan="2">' + esc(_(name)) + '</td>');
    }
    if (option('site::name'))
        add('For:', esc(option('site::name')));
    add('Created on:', esc(format('%d{d mmmm yyyy}', utils.Now)));
    if (url)
        add('Website:', '<a href="' + esc(url) + '">' + esc(readable(url)) + '</a>');
    if (option('period::text'))
        add('Period:', esc(option('period::text')));
    for (var i = 1; i <= 10; ++i) {
        var value = option('report::info_value_' + i), pattern = option('report::info_sformat_' + i); // the value is HTML already
        if (value && pattern)
            value = esc(format((/^\d+-\d+-\d+/.test(value) ? '%d{' : '%.{') + pattern + '}', value));
        add(option('report::info_name_' + i), value);
    }
    var html = '';
    for (var k = 0; k < all.length; k += 2)
        html += '<tr>' + all[k] + (all[k + 1] || '') + '</tr>';
    return '<table class="facts">' + html + '</table>';
}

// The figures of the table "summary", as far as it has them.
function summary() {
    var kinds = {found: ['Found'], up: ['Up', '\u25B2', 'up'], down: ['Down', '\u25BC', 'down'], add: ['Added', '+', 'up'],
                 drop: ['No longer found', '\u2212', 'down'], updown: ['Up & Down'],
                 adver: ['Ads'], image: ['Images'], video: ['Videos'], news: ['News'],
                 shop: ['Shopping'], map: ['Maps'], place: ['Places'], blog: ['Blogs'], discus: ['Discussions'], book: ['Books'],
                 realtime: ['Real time']};
    var html = '', count = 0, shown = treeTable();
    eachRow('summary', function(cell) {
        if (cell('id') && cell('id') != shown)
            return;
        for (var key in kinds) {
            var kind = kinds[key], value = cell(key);
            if (!value && (count >= 5 || option('report::summary_nonzero')))
                continue;
            if (count && count % 5 == 0)
                html += '</tr><tr>';
            html += '<td' + (count % 5 ? '' : ' class="first"') + '><b>' + esc(format('%.{#,##0}', value || '0')) + '</b><br>'
                + (kind[1] ? '<span class="' + kind[2] + '">' + kind[1] + '</span> ' : '') + esc(_(kind[0])) + '</td>';
            ++count;
        }
    });
    return html && '<table class="summary"><tr>' + html + '</tr></table>';
}
