// A list of figures, each with a mark that tells whether it is fine.
function figures() {
    var marks = {'+': ['fine', '\u2713'], '-': ['error', '\u2715'], '?': ['warning', '!']}, html = '';
    eachRow('table', function(cell) {
        var mark = marks[cell('icon')] || ['unknown', ''], isPart = /^(1|-1|true)$/i.test(cell('indent'));
        html += '<tr><td class="mark ' + mark[0] + '">' + mark[1] + '</td><td' + (isPart ? ' class="part">' : '>') + esc(_(cell('name')))
            + '</td><td class="number">' + esc(figure(cell('value'))) + '</td></tr>';
    });
    return '<table class="figures">' + html + '</table>';
}
